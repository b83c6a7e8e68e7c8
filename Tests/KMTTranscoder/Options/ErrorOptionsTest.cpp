/*
 * Checks how an error travels from a code to a decision: the default or chosen action for it, the
 * one error a report shows for itself and its children, and the question put to registered
 * callback objects. The callback tests share a fixture with a new registry for each test, so
 * cookies start at 1 every time. The fake callbacks answer with values the test has set, which
 * shows both which object was asked and that its answer came back unchanged.
 */
#include "KMTTranscoder/Options/ErrorOptions.h"

#include "KMTTranscoder/Options/OptionCallbackRegistry.h"
#include "Support/Com.h"

TEST(ActionOnError, OverwritesTargetsAndFailsOtherwise)
{
    const auto option = Make<COptionActionOnError>();
    // Each pair is a code and the action it gets while nothing has been set. Codes without a rule
    // of their own, -1 among them, get 0.
    const std::pair<LONG, LONG> actions[] = {{0, 0}, {1, 1}, {15, 1}, {16, 4}, {17, 1}, {19, 1}, {20, 0}, {-1, 0}};
    for (const auto& [code, action] : actions)
        EXPECT_EQ(option->GetActionForError(code), action) << code;

    const auto code = static_cast<KMT_Error>(25);
    // The odd start value shows that GetAction() really writes the 0.
    LONG action = 9;
    // Action 6 is refused and leaves the old one in place, while 5 is accepted below.
    EXPECT_EQ(option->SetAction(code, 6), E_NOTIMPL);
    EXPECT_EQ(option->GetAction(code, &action), S_OK);
    EXPECT_EQ(action, 0);
    EXPECT_EQ(option->SetAction(code, 5), S_OK);
    EXPECT_EQ(option->GetAction(code, &action), S_OK);
    EXPECT_EQ(action, 5);
}

TEST(ErrorReport, KeepsTheFirstErrorAndAsksItsChildren)
{
    const auto report = Make<CProgressOptionErrorReport>();
    // A child with 0 has no error to tell, so the 7 of the second child is the answer. The 2 that
    // follows is smaller and newer but does not replace it.
    for (const LONG code : {0, 7, 2})
    {
        const auto child = Make<CProgressOptionErrorReport>();
        child->SetErrorCode(static_cast<KMT_Error>(code));
        report->AddChildReport(child);
    }
    auto code = [&] {
        KMT_Error value{};
        EXPECT_EQ(report->GetErrorCode(&value), S_OK);
        return value;
    };
    EXPECT_EQ(code(), KMT_Error_NotValidProfile);
    // An error of the report itself goes before those of its children, and a second one does not
    // overwrite it. Resetting clears only its own, so the error of the child shows again.
    report->SetErrorCode(KMT_Error_NotValidPath);
    report->SetErrorCode(KMT_Error_CannotRestart);
    EXPECT_EQ(code(), KMT_Error_NotValidPath);
    report->ResetErrorCode();
    EXPECT_EQ(code(), KMT_Error_NotValidProfile);
    report->RemoveChildReports();
    EXPECT_EQ(code(), KMT_Error_NoError);
}

TEST(ErrorReport, NamesItsCodes)
{
    EXPECT_EQ(ErrorCodeToString(KMT_Error_Mp3HDFormatLimit), L"KMT_Error_Mp3HDFormatLimit");
    // A number without a name still gives a readable text that contains it.
    EXPECT_EQ(ErrorCodeToString(static_cast<KMT_Error>(4)), L"<invalid transcoder error code 4>");
}

namespace
{
// It implements two callback interfaces, so a single registration fills two places in the
// registry.
class Callbacks : public FakeObject<IKMTCallbackGeneralError, IKMTCallbackTargetFileError>
{
public:
    HRESULT OnGeneralError(KMT_Error code, LONG* pAction) override
    {
        *pAction = answer;
        // Unregistering here takes away the registry's hold on this object while its method is
        // still running. What follows uses only the parameter.
        if (registry)
            registry->Unregister(cookie);
        return code == KMT_Error_General ? S_OK : E_ABORT;
    }
    HRESULT OnTargetFileError(KMT_Error, BSTR, BSTR targetPath, LONG* pAction, BSTR* pNewPath) override
    {
        *pAction = 5;
        // The caller gets its own copy of the new path and has to free it.
        return CComBSTR(std::wstring(targetPath) + L"2").CopyTo(pNewPath);
    }

    LONG answer = 0;
    // A plain pointer, because the registry holds the callback, and a counted reference back would
    // keep both alive.
    COptionCallbackRegistry* registry = nullptr;
    LONG cookie = 0;
};

class OnlyItemChange : public FakeObject<IKMTCallbackVideoDvdItemChange>
{
public:
    HRESULT OnVideoDvdItemChange(BSTR) override { return S_OK; }
};

class Registry : public ::testing::Test
{
protected:
    LONG Register(IUnknown* object)
    {
        LONG cookie = 0;
        EXPECT_EQ(registry->Register(CComVariant(object), &cookie), S_OK);
        return cookie;
    }
    CComPtr<CComObject<COptionCallbackRegistry>> registry = Make<COptionCallbackRegistry>();
};
} // namespace

TEST_F(Registry, CallsTheLatestObjectForEachCallback)
{
    const auto first = Make<Callbacks>(), second = Make<Callbacks>();
    first->answer = 1;
    second->answer = 2;
    LONG action = 9;
    // With nobody registered the call succeeds, and the action is set to 0 instead of keeping the
    // 9.
    EXPECT_EQ(registry->FireGeneralError(KMT_Error_General, &action), S_OK);
    EXPECT_EQ(action, 0);

    const LONG cookie = Register(first->GetUnknown());
    EXPECT_EQ(cookie, 1);
    EXPECT_EQ(registry->FireGeneralError(KMT_Error_General, &action), S_OK);
    EXPECT_EQ(action, 1);
    EXPECT_EQ(Register(second->GetUnknown()), 2);
    // The second object has taken over, and its failure code is passed on along with its action.
    EXPECT_EQ(registry->FireGeneralError(KMT_Error_NotValidCD, &action), E_ABORT);
    EXPECT_EQ(action, 2);
    EXPECT_FALSE(registry->HasCallback(COptionCallbackRegistry::Preview));

    // Removing the older object must not take away the newer one that has replaced it.
    EXPECT_EQ(registry->Unregister(cookie), S_OK);
    EXPECT_TRUE(registry->HasCallback(COptionCallbackRegistry::TargetFileError));
    EXPECT_EQ(registry->Unregister(2), S_OK);
    EXPECT_FALSE(registry->HasCallback(COptionCallbackRegistry::TargetFileError));
}

TEST_F(Registry, GivesBackTheNewTarget)
{
    // The test keeps no reference, so the callback lives on only through the registry.
    Register(Make<Callbacks>()->GetUnknown());
    LONG action = 9;
    CComBSTR path;
    EXPECT_EQ(registry->FireTargetFileError(KMT_Error_FileExists, CComBSTR(L""), CComBSTR(L"/out/a"), &action, &path),
              S_OK);
    EXPECT_EQ(action, 5);
    EXPECT_EQ(path.Text(), L"/out/a2");
    // A missing target path is refused before the callback is asked, as that would have set the
    // action to 5.
    EXPECT_EQ(registry->FireTargetFileError(KMT_Error_FileExists, CComBSTR(L""), nullptr, &action, &path), E_POINTER);
    EXPECT_EQ(action, 0);
}

TEST_F(Registry, RefusesWhatIsNoCallback)
{
    // The rows go from a value that is no object, through a null object, to a real object without
    // a callback interface. In each case the cookie is set to 0.
    const struct
    {
        CComVariant callback;
        HRESULT result;
    } cases[] = {{CComVariant(L"text"), E_INVALIDARG},
                 {CComVariant(LONGLONG{0x1234}), E_INVALIDARG},
                 {CComVariant(static_cast<IUnknown*>(nullptr)), E_POINTER},
                 {CComVariant(Make<COptionEEActionOnError>().p), E_NOINTERFACE}};
    for (const auto& [callback, result] : cases)
    {
        LONG cookie = 9;
        EXPECT_EQ(registry->Register(callback, &cookie), result);
        EXPECT_EQ(cookie, 0);
    }
    // The refused attempts have used up no cookie, so this one is the first.
    EXPECT_EQ(Register(Make<OnlyItemChange>()), 1);
}

TEST_F(Registry, LetsACallbackUnregisterItself)
{
    auto callback = Make<Callbacks>();
    callback->registry = registry;
    callback->cookie = Register(callback->GetUnknown());
    // From here on the registry alone holds the callback, so it has to stay alive through the call
    // in which it unregisters itself.
    callback.Release();
    LONG action = 0;
    EXPECT_EQ(registry->FireGeneralError(KMT_Error_General, &action), S_OK);
    EXPECT_FALSE(registry->HasCallback(COptionCallbackRegistry::GeneralError));
}
