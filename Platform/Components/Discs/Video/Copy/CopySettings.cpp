#include "CopySettings.h"

#include "../DvdUnits.h"

#include <KavoDvdOperations.h>

#include <algorithm>

namespace Discs
{
namespace
{
// Each begins at 0.
constexpr struct Row
{
    LONG id;
    int64_t CopySettings::*value;
    int64_t most;
} Rows[] = {
    {VideoDvdSetting_Threads, &CopySettings::threads, 64},
    {VideoDvdSetting_QualityFocus, &CopySettings::qualityFocus, CopySettings::ExtraTitles},
    {VideoDvdSetting_Puo, &CopySettings::keepsProhibitions, 1},
    {VideoDvdSetting_LayerBreak, &CopySettings::keepsLayerBreak, 1},
    {VideoDvdSetting_AecMode, &CopySettings::aecMode, CopySettings::SharpMax},
    {VideoDvdSetting_TargetSize, &CopySettings::targetSize, INT64_MAX},
    {VideoDvdSetting_SplitSize, &CopySettings::splitSize, INT64_MAX},
    {VideoDvdSetting_KeepMenus, &CopySettings::keepsMenus, 1},
};
} // namespace

HRESULT CopySettings::Set(LONG id, const VARIANT& value)
{
    const Row* const row = std::ranges::find(Rows, id, &Row::id);
    int64_t number = value.vt == VT_I8 ? value.llVal : value.vt == VT_I4 ? value.lVal : -1;
    if (row == std::end(Rows) || number < 0 || number > row->most)
        return E_INVALIDARG;
    if (id == VideoDvdSetting_SplitSize)
    {
        number = number ? std::min(number, LargestVobFile) : LargestVobFile;
        if (number < static_cast<int64_t>(SectorSize))
            return E_INVALIDARG;
    }
    this->*row->value = number;
    return S_OK;
}
} // namespace Discs
