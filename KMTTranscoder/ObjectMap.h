// The creators of the classes that the library offers to clients; the object map in KMTTranscoderModule.cpp calls them.
//
// A class arrives by defining its creator in its own source file, nothing else:
//     HRESULT CreateKMTranscoderManager(void* pOuter, REFIID id, void** out)
//     {
//         return CKMTranscoderManager::_CreatorClass::CreateInstance(pOuter, id, out);
//     }
// Until then clients get CLASS_E_CLASSNOTAVAILABLE for it.
#pragma once

#include <atlcom.h>

#define KMT_CREATOR(name) [[gnu::weak]] HRESULT name(void* pOuter, REFIID id, void** out)

KMT_CREATOR(CreateStreamWrapperFactory);                         // CStreamWrapperFactory
KMT_CREATOR(CreateKMTranscoderProfileFactory);                   // CKMTranscoderProfileFactory
KMT_CREATOR(CreateKMTTranscoderDirectShowDefaultSessionFactory); // CKMTTranscoderDirectShowDefaultSessionFactory
KMT_CREATOR(CreateKMTKDSystemEnumeratorHelper);                  // CKMTKDSystemEnumeratorHelper
KMT_CREATOR(CreateKMCheckGPUCapabilityAISR);                     // CKMCheckGPUCapabilityAISR: not aggregatable
KMT_CREATOR(CreateKMGeneralHWAEnumerator);                       // CKMGeneralHWAEnumerator
KMT_CREATOR(CreateKMHardwareAccelerationEnumerator);             // CKMHardwareAccelerationEnumerator
KMT_CREATOR(CreateKMHardwareAccelerationEnumeratorEx);           // CKMHardwareAccelerationEnumeratorEx
KMT_CREATOR(CreateKMLanguageEnumerator);                         // CKMLanguageEnumerator
KMT_CREATOR(CreateKMTProfileHelperFactory);                      // CKMTProfileHelperFactory
KMT_CREATOR(CreateKMProfileFactoryGeneric);                      // CKMProfileFactoryGeneric
KMT_CREATOR(CreateKMTTranscoderRegistry);                        // CKMTTranscoderRegistry
KMT_CREATOR(CreateTransportStreamConverter);                     // CTransportStreamConverter
KMT_CREATOR(CreateKMTVideoBD);                                   // CKMTVideoBD
KMT_CREATOR(CreateKMTVideoDvd);                                  // CKMTVideoDvd
KMT_CREATOR(CreateKMTranscoderManager);                          // CKMTranscoderManager

#undef KMT_CREATOR
