/*
 * Walks the system information entries one by one, checking the first entry and that the walk
 * ends.
 */
#include <KavoServices.h>
#include <atlbase.h>

#include <gtest/gtest.h>

TEST(SystemInformation, AlwaysHasTheSoftwareEncoder)
{
    CComPtr<ISystemInformation> information;
    CComPtr<IEnumSystemInformationEntries> entries;
    ASSERT_EQ(information.CoCreateInstance(CLSID_SystemInformation), S_OK);
    ASSERT_EQ(information->GetEntries(&entries), S_OK);
    KDSystemInformationEntry first{}, other{};
    ULONG fetched = 0;
    ASSERT_EQ(entries->Next(1, &first, &fetched), S_OK);
    EXPECT_EQ(fetched, 1u);
    int more = 0;
    // The cap keeps an endless enumerator from hanging the test; the call that finds nothing must
    // also set fetched to 0.
    while (more < 100 && entries->Next(1, &other, &fetched) == S_OK)
        ++more;
    EXPECT_EQ(fetched, 0u);
    EXPECT_LT(more, 100);
    // Texts stay as long as the enumerator.
    EXPECT_STREQ(first.name, L"Kavo Digital");
    EXPECT_STREQ(first.value, L"1");
}
