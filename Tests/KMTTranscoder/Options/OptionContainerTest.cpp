/*
 * Checks the container that keeps options by key: the order in which it lists them, what it does
 * with keys that are taken, missing or unknown, and how an item's output stream is found through
 * it. Simple value options serve as content, since most tests care only about which object comes
 * back. The last test lets a second thread ask the container while its owner is being released.
 */
#include "KMTTranscoder/Options/OptionContainer.h"

#include "KMTTranscoder/Options/ValueOptions.h"
#include "Support/FakeItems.h"
#include "Support/Waiting.h"

namespace
{
const wchar_t UnknownKey[] = L"KMT.Option.Unknown..{00000000-0000-0000-0000-000000000000}";

std::vector<std::wstring> KeysOf(IKMTranscoderOptions* options)
{
    LONG count = 0;
    EXPECT_EQ(options->GetCount(&count), S_OK);
    std::vector<std::wstring> keys;
    for (LONG i = 0; i < count; ++i)
        keys.push_back(Text([&](BSTR* out) { return options->GetKey(i, out); }));
    return keys;
}

class OwnedOption : public COptionSetOrder, public IOwnedOption
{
public:
    // A test has to set the function before the owner is released, as calling an empty one throws.
    void ReleaseOwner() override { then(); }
    std::function<void()> then;
};
} // namespace

TEST(OptionContainer, ListsKeysByCharacter)
{
    const auto options = Make<COptionContainer>();
    // The keys are added in a different order from the one expected below, so the list can't just
    // repeat the order of adding.
    for (const wchar_t* key : {KMT_PROGRESS_OPTION_AUDIOCD_TRACKNUMBER, KMT_OPTION_AUTOROTATION, KMT_OPTION_AUDIOSTREAM,
                               KMT_OPTION_SUBTITLE, KMT_OPTION_AUDIO_ONLY})
        EXPECT_EQ(options->AddOptionFromObject(key, Make<COptionSetOrder>()), S_OK);
    EXPECT_EQ(KeysOf(options),
              (std::vector<std::wstring>{KMT_OPTION_AUDIO_ONLY, KMT_OPTION_AUDIOSTREAM, KMT_OPTION_SUBTITLE,
                                         KMT_OPTION_AUTOROTATION, KMT_PROGRESS_OPTION_AUDIOCD_TRACKNUMBER}));
    // With five keys, 5 is the first index past the end. The index is checked before the pointer,
    // so the null pointer counts only for a valid index.
    EXPECT_EQ(options->GetKey(5, nullptr), E_INVALIDARG);
    EXPECT_EQ(options->GetKey(0, nullptr), E_POINTER);
}

TEST(OptionContainer, HandsOutWhatWasAddedFirst)
{
    const auto options = Make<COptionContainer>();
    const auto first = Make<COptionSetOrder>();
    first->SetOrder(3);
    EXPECT_EQ(options->AddOptionFromObject(KMT_OPTION_SETORDER, first), S_OK);
    // A key that is taken is refused, and the order of 3 read below shows that the first option is
    // still there.
    EXPECT_EQ(options->AddOptionFromObject(KMT_OPTION_SETORDER, Make<COptionSetOrder>()), E_FAIL);

    CComPtr<IKMTranscoderOptionSetOrder> option;
    ASSERT_EQ(GetOptionById(options.p, KMT_OPTION_SETORDER, &option), S_OK);
    LONG order = 0;
    EXPECT_EQ(option->GetOrder(&order), S_OK);
    EXPECT_EQ(order, 3);

    EXPECT_EQ(options->RemoveOption(KMT_OPTION_SETORDER), S_OK);
    // Removing a key that is no longer there is also a success.
    EXPECT_EQ(options->RemoveOption(KMT_OPTION_SETORDER), S_OK);
    EXPECT_FALSE(options->HasOption(KMT_OPTION_SETORDER));
}

TEST(OptionContainer, RefusesUnknownKeys)
{
    const auto options = Make<COptionContainer>();
    options->AddOptionFromObject(KMT_OPTION_AUTOROTATION, Make<COptionAutoRotation>());
    // An option can be stored under a key without a known interface, but GetOption() then fails
    // with E_NOINTERFACE.
    options->AddOptionFromObject(UnknownKey, Make<COptionAutoRotation>());
    std::wstring otherCase(KMT_OPTION_AUTOROTATION);
    // Keys are compared with their case, so the same key in capitals is not found.
    for (wchar_t& c : otherCase)
        c = static_cast<wchar_t>(towupper(c));
    EXPECT_EQ(LookupOptionInterfaceId(otherCase.c_str()), GUID_NULL);

    const struct
    {
        const wchar_t* key;
        HRESULT result;
    } cases[] = {{nullptr, E_POINTER}, {otherCase.c_str(), E_FAIL}, {UnknownKey, E_NOINTERFACE}};
    for (const auto& [key, result] : cases)
    {
        // The value starts with a number to show that each failure leaves it empty.
        CComVariant value(5L);
        EXPECT_EQ(options->GetOption(CComBSTR(key), &value), result);
        EXPECT_EQ(value.vt, VT_EMPTY);
    }
}

TEST(OptionContainer, FindsTheOutputStreamOfAnItem)
{
    const auto item = Make<FakeItem>();
    EXPECT_FALSE(HasItemOutputStream(nullptr));
    EXPECT_FALSE(HasItemOutputStream(item));
    // The option alone is not enough, the answer is yes only once a stream has been set in it.
    const auto option = item->AddOption<COptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM);
    EXPECT_FALSE(HasItemOutputStream(item));

    CComPtr<IStream> stream, found;
    ASSERT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &stream), S_OK);
    option->SetOutputStream(stream);
    EXPECT_TRUE(HasItemOutputStream(item));
    EXPECT_EQ(GetItemOutputStream(item, &found), S_OK);
    EXPECT_EQ(found.p, stream.p);
}

// Somebody may use the owner at that moment, and the owner waits for them.
TEST(OptionContainer, AnswersWhileItsOwnerDies)
{
    const auto options = Make<COptionContainer>();
    const auto option = Make<OwnedOption>();
    // The future is kept outside the function below, because its destructor waits for the thread.
    // Inside, a container that keeps its lock during the release would hang the test. Here the
    // wait runs out, the release goes on and the test just fails.
    std::future<HRESULT> answer;
    option->then = [&] {
        answer = std::async(std::launch::async, [&] {
            LONG count = 0;
            return options->GetCount(&count);
        });
        EXPECT_EQ(answer.wait_for(std::chrono::milliseconds(Patience)), std::future_status::ready);
    };
    options->AddOptionFromObject(KMT_OPTION_SETORDER, option);
    options->ReleaseOwner();
    // The old function refers to local variables that are destroyed before the option, so it is
    // replaced in case the owner is released once more.
    option->then = [] {};
}
