// Converts a transport stream between its packet formats, on the caller's thread and without a lock.
#include "Interfaces/KMTTransportStream.h"
#include "KMTTranscoder/ATCPatcher/KaAtcPatcher.h"
#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/TransportStreamConverter/PacketFinding.h"
#include "Runtime/Foundation.h"
#include "Runtime/WatchedVariable.h"

namespace
{
// 131072 bytes. The limit is tested before a piece is taken, so one piece can carry a buffer past
// it: with 131071 bytes waiting, the next piece still goes in whole.
constexpr size_t BufferLimit = 0x20000;
constexpr LONG SmallestReadBuffer = 1025;

// Both by value.
constexpr struct
{
    const wchar_t* name;
    LONG packetSize;
    // Empty for packets without a prefix: such a source goes through m_packetizer188, and such a
    // target bypasses the patcher.
    std::optional<CKaAtcPatcher::Mode> prefix;
} StreamTypes[] = {
    {L"Unknown", 0},
    {L"Default_188", 188},
    {L"Default_192", 192, CKaAtcPatcher::Mode::Plain},
    {L"DLNA_TTS_192", 192, CKaAtcPatcher::Mode::Plain},
    {L"HDV_192", 192, CKaAtcPatcher::Mode::Hdv},
    {L"BDAV_192", 192, CKaAtcPatcher::Mode::Bdav},
};
constexpr const wchar_t* StateNames[] = {
    L"Uninitialized", L"Waiting", L"Detecting", L"Converting", L"ERROR_Detection", L"ERROR_Unsupported",
};

bool IsStreamType(TransportStreamType type)
{
    return type >= 0 && type < std::ssize(StreamTypes);
}

// Converted bytes that wait for the client. Its memory follows their number, however they are read.
class COutputQueue
{
public:
    size_t GetUnread() const { return m_bytes.size() - m_position; }
    void Append(std::span<const BYTE> bytes) { m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end()); }
    size_t Read(std::span<BYTE> buffer)
    {
        const size_t count = std::min(buffer.size(), GetUnread());
        std::copy_n(m_bytes.data() + m_position, count, buffer.data());
        m_position += count;
        // Moving the unread bytes to the front waits until at least as many have been read, so the
        // moves cost no more than the reads. Of 1000 bytes, a read of 400 leaves 600 and moves
        // nothing; a read of 100 more makes it 500 against 500, and 500 bytes move.
        if (m_position >= GetUnread())
            DropReadBytes();
        return count;
    }

private:
    static constexpr size_t KeptCapacity = 4 << 20; // what a steady stream needs again

    void DropReadBytes()
    {
        m_bytes.erase(m_bytes.begin(), m_bytes.begin() + static_cast<ptrdiff_t>(m_position));
        m_position = 0;
        // Memory is given back only above 4 MiB and above four times what is left. With a capacity
        // of 8 MiB, 1 MiB of unread bytes lets it shrink, while 3 MiB keeps it.
        if (m_bytes.capacity() > std::max(KeptCapacity, 4 * m_bytes.size()))
            m_bytes.shrink_to_fit();
    }

    std::vector<BYTE> m_bytes;
    size_t m_position = 0;
};
} // namespace

static std::wstring ToLogString(TransportStreamType type)
{
    return IsStreamType(type) ? StreamTypes[type].name : L"Invalid stream type value";
}

static std::wstring ToLogString(TransportStreamConverterState state)
{
    return state >= 0 && state < std::ssize(StateNames) ? StateNames[state] : L"Invalid state value";
}

namespace
{
// Bytes are converted only when both types are known, and every pair of types can be converted.
class CTransportStreamConverter : public CComObjectRootEx<CComMultiThreadModel>, public IKMTTransportStreamConverter
{
public:
    DECLARE_AGGREGATABLE(CTransportStreamConverter)
    BEGIN_COM_MAP(CTransportStreamConverter)
    COM_INTERFACE_ENTRY(IKMTTransportStreamConverter)
    END_COM_MAP()

    HRESULT FinalConstruct() { return m_patcher.Allocate() ? S_OK : E_OUTOFMEMORY; }

    HRESULT SetSourceType(TransportStreamType type) override;
    HRESULT SetTargetType(TransportStreamType type) override;
    HRESULT Reset() override;
    HRESULT PutData(LONG size, const BYTE* pData, LONG* pWritten) override;
    HRESULT PutEndOfStream() override;
    HRESULT GetData(LONG size, BYTE* pData, LONG* pRead) override;
    HRESULT GetTypes(TransportStreamType* pSource, LONG* pSourcePacketSize, TransportStreamType* pTarget,
                     LONG* pTargetPacketSize) override;
    HRESULT GetState(TransportStreamConverterState* pState) override;

private:
    // The input while its type isn't known.
    struct Detection
    {
        std::vector<BYTE> bytes;
        size_t start = 0; // of the first packet
        CPacketDetector<0> plain;
        CPacketDetector<CKaAtcPatcher::PrefixSize> prefixed;
    };
    template <class T> using Watched = KMRuntimeLogger::CRuntimeLoggerWatchedVariable<T>;
    template <class T> Watched<T> Watch(T value, const wchar_t* name) const
    {
        return {value, name, KMRuntimeLogger::Severity::Info, Category, this, ClassName};
    }
    static constexpr wchar_t Category[] = L"TransportStreamConverter", ClassName[] = L"CTransportStreamConverter";

    HRESULT CheckTakesData(const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current()) const;
    void CheckSourceTypes();
    HRESULT QueueCollectedData();
    HRESULT QueueData(std::span<const BYTE> data);
    HRESULT QueuePacket(CKaAtcPatcher::TransportPacket packet);

    KMRuntimeLogger::CObjectLifetime m_lifetime{this, ClassName, Category};
    Watched<TransportStreamConverterState> m_eState = Watch(TransportStreamConverterState_Uninitialized, L"m_eState");
    Watched<TransportStreamType> m_eSourceType = Watch(TransportStreamType_Unknown, L"m_eSourceType");
    Watched<TransportStreamType> m_eTargetType = Watch(TransportStreamType_Unknown, L"m_eTargetType");
    Watched<bool> m_bStreamDetection = Watch(true, L"m_bStreamDetection");
    Detection m_detection;
    bool m_bBufferFull = false; // the last piece was refused, and that is logged
    CGenericPacketizer m_packetizer188{0}, m_packetizer192{CKaAtcPatcher::PrefixSize};
    CKaAtcPatcher m_patcher;
    COutputQueue m_output;
};

HRESULT CTransportStreamConverter::SetSourceType(TransportStreamType type)
{
    if (!IsStreamType(type))
        return E_INVALIDARG;
    m_eSourceType = type;
    // Unknown turns detection on. A known type turns it off, and bytes already collected are
    // converted with the next PutData or PutEndOfStream, from m_detection.start, which is 0 unless
    // a detector found a packet.
    m_bStreamDetection = type == TransportStreamType_Unknown;
    return S_OK;
}

HRESULT CTransportStreamConverter::SetTargetType(TransportStreamType type)
{
    if (!IsStreamType(type) || type == TransportStreamType_Unknown)
        return E_INVALIDARG;
    // Output in the old format is dropped, since the queue keeps no mark of where one format ends
    // and the next begins. Back in Waiting, GetData gives nothing until QueueCollectedData has run
    // again.
    m_output = {};
    m_eState = TransportStreamConverterState_Waiting;
    m_eTargetType = type;
    if (StreamTypes[type].prefix)
        m_patcher.SetMode(*StreamTypes[type].prefix);
    return S_OK;
}

HRESULT CTransportStreamConverter::Reset()
{
    // Also turns detection back on. Afterwards it is the state, not the target type, that makes
    // PutData refuse data until SetTargetType is called.
    SetSourceType(TransportStreamType_Unknown);
    m_eTargetType = TransportStreamType_Default_188;
    m_eState = TransportStreamConverterState_Uninitialized;
    m_detection = {};
    m_packetizer188.Reset();
    m_packetizer192.Reset();
    m_patcher.Reset();
    m_output = {};
    return S_OK;
}

HRESULT CTransportStreamConverter::CheckTakesData(const KMRuntimeLogger::Location& caller) const
{
    // Relies on the order of the enumeration: Waiting, Detecting and Converting are neighbours, as
    // in StateNames 1 to 3. Since SetTargetType is the way out of Uninitialized, passing this
    // check also means that a target type is known.
    if (m_eState >= TransportStreamConverterState_Waiting && m_eState <= TransportStreamConverterState_Converting)
        return S_OK;
    KMRuntimeLogger::LogSite(KMRuntimeLogger::Severity::Error, caller, [this] {
        return KMRuntimeLogger::FormatString(L"Wrong state: Current: %s, allowed: (%s,%s,%s)",
                                             ToLogString(m_eState.Get()), StateNames[1], StateNames[2], StateNames[3]);
    });
    return E_UNEXPECTED;
}

HRESULT CTransportStreamConverter::PutData(LONG size, const BYTE* pData, LONG* pWritten)
try
{
    KM_OUT(pWritten);
    *pWritten = 0;
    if (!pData)
        return E_POINTER;
    if (size < 0)
        return E_INVALIDARG;
    KM_TRY(CheckTakesData());
    if (size == 0)
        return S_OK;
    // Collected bytes count only while detecting, unread output in either mode. A full buffer
    // isn't an error: the caller gets S_OK with 0 written and must offer the same piece again.
    const bool isFull =
        (m_bStreamDetection && m_detection.bytes.size() >= BufferLimit) || m_output.GetUnread() >= BufferLimit;
    if (isFull && !m_bBufferFull)
        KM_LOG(Warning, L"Internal buffer full, you must call GetData to free the buffer!");
    m_bBufferFull = isFull;
    if (isFull)
        return S_OK;

    *pWritten = size;
    if (m_bStreamDetection)
    {
        m_detection.bytes.insert(m_detection.bytes.end(), pData, pData + size);
        CheckSourceTypes();
        return S_OK;
    }
    // The collected bytes come before this piece in the stream, so they have to go first. Once
    // they are gone, this call only sets the state to Converting.
    KM_TRY(QueueCollectedData());
    return QueueData({pData, static_cast<size_t>(size)});
}
KM_END_METHOD

HRESULT CTransportStreamConverter::PutEndOfStream()
try
{
    KM_TRY(CheckTakesData());
    if (!m_bStreamDetection && !m_detection.bytes.empty())
        KM_TRY(QueueCollectedData());
    const bool isPatched = StreamTypes[m_eTargetType].prefix.has_value();
    if (isPatched && m_patcher.Flush())
        m_output.Append(m_patcher.GetOutput());
    // E_FAIL tells the client that something is left over: bytes whose type wasn't found, or data
    // still in the patcher.
    return m_detection.bytes.empty() && (!isPatched || m_patcher.IsEmpty()) ? S_OK : E_FAIL;
}
KM_END_METHOD

// Where both sizes fit, the larger one wins.
void CTransportStreamConverter::CheckSourceTypes()
{
    if (m_eState != TransportStreamConverterState_Waiting && m_eState != TransportStreamConverterState_Detecting)
    {
        KM_LOG(Error, L"Wrong state of transport stream converter!");
        return;
    }
    const auto take = [this](std::optional<size_t> start, TransportStreamType type) {
        if (!start)
            return;
        m_detection.start = *start;
        SetSourceType(type);
    };
    // A detector needs 64 sync bytes at the distance of its packets, and more data than those 64
    // packets. With packets of 188 bytes that start at 0, this takes 12033 bytes. It keeps its
    // place, so the next call goes on where this one stopped.
    take(m_detection.plain.Find(m_detection.bytes), TransportStreamType_Default_188);
    take(m_detection.prefixed.Find(m_detection.bytes), TransportStreamType_Default_192);
}

HRESULT CTransportStreamConverter::QueueCollectedData()
{
    m_eState = TransportStreamConverterState_Converting;
    // Moved out before converting: if a packet fails, the collected bytes are gone and aren't
    // converted a second time. The fresh Detection also sends both detectors back to their
    // beginning.
    const Detection collected = std::exchange(m_detection, {});
    return QueueData(std::span(collected.bytes).subspan(collected.start));
}

HRESULT CTransportStreamConverter::QueueData(std::span<const BYTE> data)
{
    CGenericPacketizer& packetizer = StreamTypes[m_eSourceType].prefix ? m_packetizer192 : m_packetizer188;
    // A packet cut off at the end of the data stays in the packetizer, and the next call completes
    // it. Of 500 bytes in packets of 188, two packets go out and 124 bytes wait.
    while (!data.empty() && packetizer.PutData(data))
    {
        const HRESULT hr = QueuePacket(packetizer.GetNextPacketBuffer());
        // Comes before the result is looked at; otherwise a refused packet would stay whole and be
        // delivered again by the next PutData.
        packetizer.Reset();
        KM_TRY(hr);
    }
    return S_OK;
}

HRESULT CTransportStreamConverter::QueuePacket(CKaAtcPatcher::TransportPacket packet)
{
    // Without a prefix the packet is output as it is. With one it goes to the patcher, whose
    // output is collected only when PushPacket returns true, so a packet can be accepted before
    // its bytes show up in GetData.
    if (!StreamTypes[m_eTargetType].prefix)
        m_output.Append(packet);
    else if (m_patcher.IsFull())
        return E_FAIL;
    else if (m_patcher.PushPacket(packet))
        m_output.Append(m_patcher.GetOutput());
    return S_OK;
}

HRESULT CTransportStreamConverter::GetData(LONG size, BYTE* pData, LONG* pRead)
{
    KM_OUT(pRead);
    *pRead = 0;
    if (!pData)
        return E_POINTER;
    if (size < SmallestReadBuffer)
        return E_INVALIDARG;
    // Success with 0 read means that nothing is ready: the type isn't known yet, or no converted
    // bytes wait.
    if (!m_bStreamDetection && m_eState == TransportStreamConverterState_Converting)
        *pRead = static_cast<LONG>(m_output.Read({pData, static_cast<size_t>(size)}));
    return S_OK;
}

HRESULT CTransportStreamConverter::GetTypes(TransportStreamType* pSource, LONG* pSourcePacketSize,
                                            TransportStreamType* pTarget, LONG* pTargetPacketSize)
{
    // Done before the check, so the types that can be written are defined even when another
    // pointer is null and E_POINTER comes back.
    for (TransportStreamType* const pType : {pSource, pTarget})
        if (pType)
            *pType = TransportStreamType_Unknown;
    if (!pSource || !pSourcePacketSize || !pTarget || !pTargetPacketSize)
        return E_POINTER;
    *pSource = m_eSourceType;
    *pSourcePacketSize = StreamTypes[*pSource].packetSize;
    *pTarget = m_eTargetType;
    *pTargetPacketSize = StreamTypes[*pTarget].packetSize;
    return S_OK;
}

HRESULT CTransportStreamConverter::GetState(TransportStreamConverterState* pState)
{
    KM_OUT(pState);
    *pState = m_eState;
    return S_OK;
}
} // namespace

HRESULT CreateTransportStreamConverter(void* pOuter, REFIID id, void** out)
{
    // ATL makes a plain object without pOuter and an aggregated one with it. FinalConstruct runs
    // in here, so E_OUTOFMEMORY can come from m_patcher.Allocate.
    return CTransportStreamConverter::_CreatorClass::CreateInstance(pOuter, id, out);
}
