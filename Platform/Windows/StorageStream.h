// Streams over whatever can be read and written at an offset.
#pragma once

#include "FileIdentity.h"

#include <memory>

// The bytes behind a stream. Clones share them; each stream has a position of its own.
class Storage
{
public:
    virtual ~Storage() = default;
    virtual HRESULT Read(ULONGLONG offset, void* buffer, ULONG size, ULONG* read) = 0;
    virtual HRESULT Write(ULONGLONG offset, const void* buffer, ULONG size, ULONG* written) = 0;
    virtual HRESULT Resize(ULONGLONG size) = 0;
    virtual HRESULT Describe(STATSTG* stat) = 0;
    virtual std::wstring Name() const { return {}; }
    virtual HRESULT GetIdentity(FileIdentity*) const { return E_NOTIMPL; }
};

// A new stream at the start of the storage.
HRESULT CreateStorageStream(std::shared_ptr<Storage> storage, IStream** out);
