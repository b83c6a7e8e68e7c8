// Files on servers, read through the codec library.
#pragma once

#include "Windows/StorageStream.h"

#include <memory>
#include <mutex>
#include <string>

namespace Services
{
bool IsNetworkAddress(const std::wstring& uri);

// A file on a server. Where the server doesn't tell its size or takes no ranges, all of it is fetched when it is first
// opened, and kept in a temporary file for as long as anybody has the source or a stream of it. Any thread may call.
class NetworkSource
{
public:
    explicit NetworkSource(const std::wstring& address) : m_address(address) {}
    static std::shared_ptr<NetworkSource> Get(const std::wstring& address); // one for all who have it
    HRESULT Open(IStream** out);                                            // for reading

private:
    const std::wstring m_address;
    std::mutex m_lock;  // held while it is fetched
    int64_t m_size = 0; // where it was read in pieces
    std::shared_ptr<Storage> m_fetched;
    HRESULT m_fetchFailure = S_OK; // remembered: it may have taken minutes
};
} // namespace Services
