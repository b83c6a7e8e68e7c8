// What a session starter asks of the object in the DLL host that makes its sessions.
#pragma once

#include "Interfaces/KMTRealtime.h"

// The first class makes an object of the second in a host of its own.
inline constexpr CLSID CLSID_KMRTTTranscoderDirectShowDefaultSessionFactory =
    "{17B73C5A-5613-4546-BAF0-9725FE79A79C}"_guid;
inline constexpr CLSID CLSID_KMRTTTranscoderDirectShowDefaultSessionFactoryInProc =
    "{BDB77E7A-D94E-4CCC-9B73-F7DBB4FFED97}"_guid;

struct IKMRTTTranscoderDirectShowDefaultSessionFactory : IUnknown
{
    static constexpr IID iid = "{2706046F-2B67-459D-AD05-6C944928254F}"_guid;
    virtual HRESULT CanCreateSessionRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                             LONGLONG llStart, double dblSpeed, VARIANT_BOOL* pCan) = 0;
    virtual HRESULT PrepareSessionRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                           LONGLONG llStart, double dblSpeed,
                                           IKMRTTTranscoderSessionRealtime** ppSession) = 0;
    // Starts the prepared session as it is; the first four arguments count only when there is none.
    virtual HRESULT StartSessionRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                         LONGLONG llStart, double dblSpeed, ISequentialStream** ppSequentialStream,
                                         IKMRTTTranscoderSessionRealtime** ppSession) = 0;
    virtual HRESULT CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                  IKMTranscoderProfile** ppValidProfile) = 0;
};
