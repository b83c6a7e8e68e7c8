#include "Interfaces/KMTTranscoders.h"
#include "Support/Com.h"

TEST(Manager, OffersTranscodersByKey)
{
    CComPtr<IKMTranscoderManager> manager;
    ASSERT_EQ(manager.CoCreateInstance(CLSID_KMTranscoderManager), S_OK);
    EXPECT_EQ(manager->SetLanguage(0x0407), S_OK);
    const wchar_t* const keys[] = {
        KMT_TRANSCODERID_AUDIOCD,      KMT_TRANSCODERID_BDTOFILE,  KMT_TRANSCODERID_DVDANALYSIS,
        KMT_TRANSCODERID_DVDTODVD,     KMT_TRANSCODERID_DVDTOFILE, KMT_TRANSCODERID_FILE,
        KMT_TRANSCODERID_FILEANALYSIS, KMT_TRANSCODERID_FILESPLIT, KMT_TRANSCODERID_LIST,
        KMT_TRANSCODERID_TIMELINE,
    };
    LONG count = 0;
    ASSERT_EQ(manager->GetTranscoderCount(&count), S_OK);
    ASSERT_EQ(count, std::ssize(keys));
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IKMTranscoder> transcoder;
        EXPECT_EQ(Text([&](BSTR* out) { return manager->GetTranscoderId(i, out); }), keys[i]);
        EXPECT_EQ(manager->CreateTranscoder(CComBSTR(keys[i]), &transcoder), S_OK) << i;
    }
    CComBSTR none;
    EXPECT_EQ(manager->GetTranscoderId(count, &none), E_INVALIDARG);
    EXPECT_EQ(manager->GetTranscoderId(-1, nullptr), E_POINTER);

    CComPtr<IKMTranscoder> first, second;
    const CComBSTR file(KMT_TRANSCODERID_FILE);
    EXPECT_EQ(manager->CreateTranscoder(file, &first), S_OK);
    EXPECT_EQ(manager->CreateTranscoder(file, &second), S_OK);
    EXPECT_FALSE(first.IsEqualObject(second));
    EXPECT_EQ(
        manager->CreateTranscoder(CComBSTR(L"kmt.transcoderid.file..{3E857FFE-9C32-4BC5-A1A7-016B2C4926EB}"), &first),
        E_FAIL);
    EXPECT_FALSE(first);
    EXPECT_EQ(manager->CreateTranscoder(CComBSTR(L""), &first), E_INVALIDARG);
    EXPECT_EQ(manager->CreateTranscoder(file, nullptr), E_POINTER);
}

TEST(Manager, LivesInAHostOrInAnotherObject)
{
    CComPtr<IKMTranscoderManager> hosted;
    CComPtr<IUnknown> part;
    ASSERT_EQ(hosted.CoCreateInstance(CLSID_KMTranscoderManager_OutOfProcess), S_OK);
    LONG count = 0;
    EXPECT_EQ(hosted->GetTranscoderCount(&count), S_OK);
    EXPECT_EQ(count, 10);
    EXPECT_EQ(part.CoCreateInstance(CLSID_KMTranscoderManager_OutOfProcess, hosted), CLASS_E_NOAGGREGATION);
    EXPECT_EQ(part.CoCreateInstance(CLSID_KMTranscoderManager, hosted), S_OK);
}
