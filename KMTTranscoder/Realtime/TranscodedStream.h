// A session as a stream in which a client seeks by bytes.
#pragma once

#include "Interfaces/KMTRealtime.h"
#include "Runtime/KMRuntimeLogger.h"

// Through a stream wrapper factory of this process; logs in the caller's name.
HRESULT CreateStreamInThisProcess(ISequentialStream* pSequentialStream, IKMRTTTranscoderSessionStats* pStats,
                                  IKMRTTTranscoderSessionRealtime* pSession, IStream** ppStream,
                                  const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current());
