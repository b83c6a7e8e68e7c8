/*
 * Connects fake sources of several media types to one renderer, one after the other, and checks
 * which types it takes and that it has a fresh input pin after each success.
 */
#include "DirectShowFilter/KaMediaDetectRenderer/KaMediaDetectRenderer.h"
#include "Helper/DirectShowHelper.h"
#include "Support/FakeFilters.h"

TEST(MediaDetectRenderer, TakesDecodedTypesAndGrowsAPinForEach)
{
    const struct
    {
        GUID major, sub;
        bool taken;
    } rows[] = {
        {MEDIATYPE_Video, MEDIASUBTYPE_YV12, true},
        {MEDIATYPE_Video, MEDIASUBTYPE_NV12, false},
        {MEDIATYPE_Video, MEDIASUBTYPE_RGB565, false},
        {MEDIATYPE_Audio, MEDIASUBTYPE_PCM, true},
        {MEDIATYPE_Audio, MEDIASUBTYPE_IEEE_FLOAT, false},
        {MEDIATYPE_Audio, MEDIASUBTYPE_MP3, false},
        {MEDIATYPE_Stream, MEDIASUBTYPE_DVD_SUBPICTURE, true},
    };
    TestGraph graph;
    CComPtr<IBaseFilter> renderer;
    ASSERT_EQ(CKaMediaDetectRenderer::CreateMediaDetectRenderer(&renderer), S_OK);
    ASSERT_EQ(graph.graph->AddFilter(renderer, L"Kavo Media Detect"), S_OK);
    // Counts the connected pins and is also the zero-based number of the free one behind them.
    // After the first row it is 1: pin 0 is in use, pin 1 is free and called "Input1", and pin 2
    // doesn't exist. A refused row must leave this as it is, so the free pin isn't used up.
    int taken = 0;
    for (const auto& row : rows)
    {
        FakeFilter& source =
            graph.Add(L"source " + std::to_wstring(&row - rows)).Output(L"o", {TypeOf(row.major, row.sub)});
        const HRESULT hr = DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorTypeDirect(
            graph.graph, source.GetPin(0), renderer, GUID_NULL);
        EXPECT_EQ(SUCCEEDED(hr), row.taken) << "row " << &row - rows;
        taken += row.taken;

        CComPtr<IPin> last, behind;
        EXPECT_EQ(DirectShowHelper::GetPinByNumber(renderer, PINDIR_INPUT, taken, &last), S_OK);
        EXPECT_EQ(Text([&](BSTR* out) { return DirectShowHelper::GetPinName(last, out); }),
                  L"Input" + std::to_wstring(taken));
        EXPECT_EQ(DirectShowHelper::GetPinByNumber(renderer, PINDIR_INPUT, taken + 1, &behind), E_FAIL);
    }
}
