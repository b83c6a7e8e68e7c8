/*
 * Creates the system classes through COM and checks which can be aggregated, what their lists hold
 * and how they answer bad arguments. A FakeMachine supplies pairs of name and value, and lists
 * created while it exists show them. Describe walks through a whole list and writes it as one
 * string, so that in-process and out-of-process classes can be held against the same text. The
 * language list needs no fake machine and is read row by row.
 */
#include "Interfaces/KMTSystem.h"
#include "Support/FakeMachine.h"

namespace
{
// EXPECT_EQ only records a failed creation and goes on, so the caller then holds a null pointer.
template <class T> CComPtr<T> Create(REFCLSID clsid)
{
    CComPtr<T> object;
    EXPECT_EQ(object.CoCreateInstance(clsid), S_OK);
    return object;
}

TEST(SystemClasses, OnlySomeCanBeAggregated)
{
    const auto outer = Make<FakeObject<IUnknown>>();
    for (const auto& [clsid, expected] : std::vector<std::pair<CLSID, HRESULT>>{
             {CLSID_KMTKDSystemEnumeratorHelper, S_OK},
             {CLSID_KMCheckGPUCapabilityAISR, CLASS_E_NOAGGREGATION},
             {CLSID_KMGeneralHWAEnumerator, S_OK},
             {CLSID_KMGeneralHWAEnumerator_OutOfProcess, CLASS_E_NOAGGREGATION},
             {CLSID_KMHardwareAccelerationEnumerator, S_OK},
             {CLSID_KMHardwareAccelerationEnumerator_OutOfProcess, CLASS_E_NOAGGREGATION},
             {CLSID_KMHardwareAccelerationEnumeratorEx, S_OK},
             {CLSID_KMHardwareAccelerationEnumeratorEx_OutOfProcess, CLASS_E_NOAGGREGATION},
             {CLSID_KMLanguageEnumerator, S_OK},
         })
    {
        CComPtr<IUnknown> part;
        EXPECT_TRUE(Create<IUnknown>(clsid));
        // COM wants an aggregated object to be asked for IUnknown, hence the type of part. It is
        // released at the end of each round, while outer still lives.
        EXPECT_EQ(part.CoCreateInstance(clsid, outer), expected) << std::hex << clsid.Data1;
    }
}

TEST(SystemList, IsWhatTheComponentToldAtCreation)
{
    // Created before the fake machine, so it must keep the values from its own creation although
    // it is asked only after the fake is in place.
    const auto real = Create<IKMTKDSystemEnumeratorHelper>(CLSID_KMTKDSystemEnumeratorHelper);
    const FakeMachine machine({{L"b", L"1"}, {L"a", L"2"}});
    const auto list = Create<IKMTKDSystemEnumeratorHelper>(CLSID_KMTKDSystemEnumeratorHelper);
    EXPECT_EQ(Text([&](BSTR* out) { return real->GetName(0, out); }), L"Kavo Digital");
    EXPECT_EQ(Text([&](BSTR* out) { return real->GetValue(0, out); }), L"1");
    LONG count = 0;
    EXPECT_EQ(list->GetCount(&count), S_OK);
    EXPECT_EQ(count, 2);
    // Index 1 is the pair given second: the order is kept and not sorted.
    EXPECT_EQ(Text([&](BSTR* out) { return list->GetName(1, out); }), L"a");
    EXPECT_EQ(Text([&](BSTR* out) { return list->GetValue(1, out); }), L"2");
    wchar_t stale[] = L"";
    // Not null at the start, so the check below proves that the failing call clears it.
    BSTR text = stale;
    EXPECT_EQ(list->GetValue(2, &text), E_INVALIDARG);
    EXPECT_EQ(text, nullptr);
    // Index and pointer are both wrong here, and the pointer is judged first.
    EXPECT_EQ(list->GetName(-1, nullptr), E_POINTER);

    const ClassRemoval none(CLSID_SystemInformation);
    CComPtr<IUnknown> failed;
    EXPECT_EQ(failed.CoCreateInstance(CLSID_KMTKDSystemEnumeratorHelper), REGDB_E_CLASSNOTREG);
    // The helper passes the missing class on as its own error, whereas this enumerator is still
    // created, with an empty list. count was 2 before, so the 0 has really been written.
    EXPECT_EQ(Create<IKMGeneralHWAEnumerator>(CLSID_KMGeneralHWAEnumerator)->GetCount(&count), S_OK);
    EXPECT_EQ(count, 0);
}

// For each name: the name, then S, I and U for what is supported.
template <class T> std::wstring Describe(REFCLSID clsid)
{
    const auto list = Create<T>(clsid);
    LONG count = 0;
    EXPECT_EQ(list->GetCount(&count), S_OK);
    std::wstring text;
    // Goes one past the end on purpose: the last round expects E_INVALIDARG and then asks for a
    // lower-case name, which must get no letters.
    for (LONG i = 0; i <= count; ++i)
    {
        CComBSTR name;
        EXPECT_EQ(list->GetName(i, &name), i < count ? S_OK : E_INVALIDARG);
        if (i == count)
            name = L"hardwareacceleration.nvidiacuda";
        // Keeps the name from its dot on. A name without a dot would make substr throw, as find
        // then returns npos.
        text += name.Text().substr(name.Text().find(L'.')) + L":";
        const auto ask = [&](auto method, const wchar_t* letter) {
            // Starts as something other than VARIANT_FALSE, so an answer left unwritten adds a
            // letter where none is expected.
            VARIANT_BOOL answer = 1;
            EXPECT_EQ((list.p->*method)(nullptr, &answer), E_POINTER);
            EXPECT_EQ((list.p->*method)(name, &answer), S_OK);
            text += answer == VARIANT_FALSE ? L"" : letter;
        };
        ask(&T::IsSupported, L"S");
        ask(&T::IsInterlacedSupported, L"I");
        if constexpr (requires { &T::IsUltraHDSupported; })
            ask(&T::IsUltraHDSupported, L"U");
    }
    return text;
}

TEST(Accelerations, AreTheSameInProcessAndInTheHost)
{
    const FakeMachine machine({{L"Kavo Digital", L"1"},
                               {L"NVIDIA CUDA", L"1, Interlaced=0"},
                               {L"INTEL MSDK", L"1, UltraHD=1"},
                               {L"ATI Stream", L"0"},
                               {L"NVIDIA CUDA_HEVC:0", L"FULLHD=YES UltraHD_8K=YES"}});
    const std::wstring all = L".NVidiaCuda:S.IntelMsdk:SIU.AtiStream:.nvidiacuda:";
    for (const CLSID& clsid :
         {CLSID_KMHardwareAccelerationEnumerator, CLSID_KMHardwareAccelerationEnumerator_OutOfProcess})
        EXPECT_EQ(Describe<IKMHardwareAccelerationEnumerator>(clsid),
                  L".NVidiaCuda:S.IntelMsdk:SI.AtiStream:.nvidiacuda:");
    for (const CLSID& clsid :
         {CLSID_KMHardwareAccelerationEnumeratorEx, CLSID_KMHardwareAccelerationEnumeratorEx_OutOfProcess})
        EXPECT_EQ(Describe<IKMHardwareAccelerationEnumeratorEx>(clsid), all);
    for (const CLSID& clsid : {CLSID_KMGeneralHWAEnumerator, CLSID_KMGeneralHWAEnumerator_OutOfProcess})
    {
        EXPECT_EQ(Describe<IKMGeneralHWAEnumerator>(clsid), all);
        const auto list = Create<IKMGeneralHWAEnumerator>(clsid);
        // The CUDA_HEVC entry above gives 5 for vendor 2. Another vendor or a lower-case codec is
        // no error: the call returns S_OK and the number is 0.
        for (const auto& [codec, vendor, expected] : {std::tuple(L"HEVC", 2, 5), {L"HEVC", 1, 0}, {L"hevc", 2, 0}})
        {
            LONG sizes = -1;
            EXPECT_EQ(list->IsHEVCSupported(CComBSTR(codec), vendor, &sizes), S_OK);
            EXPECT_EQ(sizes, expected);
        }
        CComPtr<IKMHardwareAccelerationEnumerator> base;
        EXPECT_EQ(list.QueryInterface(&base), E_NOINTERFACE);
    }
}

TEST(Languages, ComeWithTheirCodes)
{
    const auto list = Create<IKMLanguageEnumerator>(CLSID_KMLanguageEnumerator);
    LONG count = 0;
    ASSERT_EQ(list->GetCount(&count), S_OK);
    ASSERT_EQ(count, 485);
    std::wstring rows;
    CComBSTR texts[5];
    for (LONG i = 0; i < count; ++i)
    {
        ASSERT_EQ(list->GetLanguage(i, &texts[0], &texts[1], &texts[2], &texts[3], &texts[4]), S_OK);
        // A null text is spelled out, which keeps it apart from an empty one.
        for (const CComBSTR& text : texts)
            rows += (text.m_str ? text.Text() : L"null") + L"|";
    }
    EXPECT_TRUE(rows.starts_with(L"aa||aar||Afar|"));
    // The leading bar closes the row before, so the match has to start at a row's first column or
    // later, not inside a text.
    EXPECT_NE(rows.find(L"|de||ger|deu|German|"), rows.npos);
    EXPECT_NE(rows.find(L"|he|iw|heb||Hebrew|"), rows.npos);
    for (const LONG index : {-1, count})
        EXPECT_EQ(list->GetLanguage(index, &texts[0], &texts[1], &texts[2], &texts[3], &texts[4]), E_INVALIDARG);
    EXPECT_EQ(list->GetLanguage(0, &texts[0], &texts[1], &texts[2], nullptr, &texts[4]), E_POINTER);
    // The rows read above had filled this text, so the failing calls must have cleared it.
    EXPECT_FALSE(texts[0]);
}
} // namespace
