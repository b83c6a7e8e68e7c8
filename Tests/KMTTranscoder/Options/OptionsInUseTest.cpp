// Options that a client changes while a job reads them, as a settings dialog over a running list does.
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"
#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/ProfileOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Support/Com.h"
#include "Support/GenericProfiles.h"
#include "Support/TypedProfiles.h"

#include <functional>
#include <thread>

namespace
{
class Root : public CKMItemConfiguratorBase
{
public:
    using CKMItemConfiguratorBase::AppendChild;
};

TEST(OptionsInUse, AreReadWhole)
{
    const auto fileName = Make<COptionSetOutputFileName>();
    const auto range = Make<COptionRange>();
    const auto stream = Make<COptionSetOutputStream>();
    const auto chapters = Make<COptionChapters>();
    const auto profileOption = Make<COptionGenericProfile>();
    const auto root = Make<Root>();
    const auto generic = MakeGenericProfile(KMT_PROFILETYPE_KAVODIGITAL_GENERIC, {});
    const auto typed = TypedProfiles::Create(KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    const CComQIPtr<IKMTranscoderProfileKavoDigital> typedSettings(typed);
    profileOption->AddSupportedType(KMT_PROFILETYPE_AUDIO_WAVE);

    const struct
    {
        const char* name;
        std::function<void(int)> change;
        std::function<void()> read;
    } cases[] = {
        {"file name", [&](int i) { fileName->SetOutputFileName(CComBSTR(i % 2 ? L"a" : L"a longer name"), i % 2); },
         [&] {
             CComBSTR name;
             VARIANT_BOOL appendExtension = VARIANT_FALSE;
             if (SUCCEEDED(fileName->GetOutputFileName(&name, &appendExtension)))
             {
                 EXPECT_EQ(name.Length() == 1, appendExtension != 0);
             }
         }},
        {"range", [&](int i) { range->SetRange(i, i); },
         [&] {
             LONGLONG start = 0, end = 0;
             range->GetRange(&start, &end);
             EXPECT_TRUE(start == end || end == -1);
         }},
        {"stream",
         [&](int) {
             CComPtr<IStream> target;
             CreateStreamOnHGlobal(nullptr, TRUE, &target);
             stream->SetOutputStream(target);
         },
         [&] { CComPtr(stream->GetTarget()); }},
        {"chapters",
         [&](int i) {
             i % 2 ? chapters->RemoveAllChapters() : chapters->AddChapter(CComBSTR(L"name"), CComBSTR(L"eng"), 0, 1);
         },
         [&] {
             CComBSTR name, language;
             LONGLONG start = 0, end = 0;
             chapters->GetChapter(0, &name, &language, &start, &end);
         }},
        {"profile", [&](int) { profileOption->SetProfile(MakeGenericProfile(KMT_PROFILETYPE_AUDIO_WAVE, {})); },
         [&] {
             CComPtr<IKMTranscoderProfileGeneric> profile;
             if (SUCCEEDED(profileOption->GetProfile(&profile)))
             {
                 EXPECT_EQ(Text([&](BSTR* out) { return profile->GetType(out); }), KMT_PROFILETYPE_AUDIO_WAVE);
             }
         }},
        {"settings of a generic profile",
         [&](int i) {
             SetProperty(generic, KMTVideoProperty::Encoding, i % 2 ? L"Encoding.Video.Hevc" : L"Encoding.Video.Mpeg4");
         },
         [&] { Text([&](BSTR* out) { return generic->SaveToXml(out); }); }},
        {"settings of a typed profile",
         [&](int i) { typedSettings->SetRateControl(CComBSTR(std::wstring(i % 2 ? 5 : 50, L'x'))); },
         [&] {
             CComPtr<IKMTranscoderProfile> copy;
             EXPECT_EQ(typed->CloneProfile(&copy), S_OK);
         }},
        {"items",
         [&](int i) { i % 2 ? root->RemoveChild(0) : root->AppendChild(L"a name that needs memory", Make<Root>()); },
         [&] { root->GetChildAs<Root>(0); }},
    };
    for (const auto& [name, change, read] : cases)
    {
        SCOPED_TRACE(name);
        std::atomic<bool> isDone{false};
        std::thread client([&] {
            for (int i = 0; i < 2000; ++i)
                change(i);
            isDone = true;
        });
        while (!isDone)
            read();
        client.join();
    }
}
} // namespace
