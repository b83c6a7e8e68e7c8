// The creators of the classes that the library offers to clients; the object map in KMTTranscoderModule.cpp calls them.
//
// Each class defines its creator in its own source file:
//     HRESULT CreateKMTranscoderManager(void* pOuter, REFIID id, void** out)
//     {
//         return CKMTranscoderManager::_CreatorClass::CreateInstance(pOuter, id, out);
//     }
#pragma once

#include <atlcom.h>

using ObjectCreator = HRESULT(void* pOuter, REFIID id, void** out);

ObjectCreator CreateStreamWrapperFactory;                         // CStreamWrapperFactory
ObjectCreator CreateKMTranscoderProfileFactory;                   // CKMTranscoderProfileFactory
ObjectCreator CreateKMTTranscoderDirectShowDefaultSessionFactory; // CKMTTranscoderDirectShowDefaultSessionFactory
ObjectCreator CreateKMTKDSystemEnumeratorHelper;                  // CKMTKDSystemEnumeratorHelper
ObjectCreator CreateKMCheckGPUCapabilityAISR;                     // CKMCheckGPUCapabilityAISR: not aggregatable
ObjectCreator CreateKMGeneralHWAEnumerator;                       // CKMGeneralHWAEnumerator
ObjectCreator CreateKMHardwareAccelerationEnumerator;             // CKMHardwareAccelerationEnumerator
ObjectCreator CreateKMHardwareAccelerationEnumeratorEx;           // CKMHardwareAccelerationEnumeratorEx
ObjectCreator CreateKMLanguageEnumerator;                         // CKMLanguageEnumerator
ObjectCreator CreateKMTProfileHelperFactory;                      // CKMTProfileHelperFactory
ObjectCreator CreateKMProfileFactoryGeneric;                      // CKMProfileFactoryGeneric
ObjectCreator CreateKMTTranscoderRegistry;                        // CKMTTranscoderRegistry
ObjectCreator CreateTransportStreamConverter;                     // CTransportStreamConverter
ObjectCreator CreateKMTVideoBD;                                   // CKMTVideoBD
ObjectCreator CreateKMTVideoDvd;                                  // CKMTVideoDvd
ObjectCreator CreateKMTranscoderManager;                          // CKMTranscoderManager
