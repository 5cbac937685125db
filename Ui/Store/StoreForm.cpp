/*
 * Builds forms out of rows, each with a label, one or more fields side by side and perhaps an
 * icon. The Add methods create the frames and record them in m_rows, which ArrangeRows later walks
 * from top to bottom, skipping hidden rows. A row is known by the id of its first field, and its
 * label has that id plus FIRST_LABEL. On top of this, the form offers a country and state group,
 * whose rows appear or vanish with the codes selected in its two lists.
 */
#include "Ui/Store/StoreForm.h"

#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Game/Const/ConstTime.h"
#include "Ui/Controls/UiPlaceList.h"
#include "Ui/UiCtl.h"

void CStoreForm::AddRow(u32 label, std::initializer_list<u32> ids, f32 width) {
    // ShowRows, EnableRow and ArrangeRows find the label again through the first id, so no two
    // rows may start with the same field.
    AddLabel(FIRST_LABEL + *ids.begin(), label, UI_FONT_BODY, u32(CTL_TEXT_RIGHT) | CTL_TEXT_MIDDLE);
    m_rows.push_back({ids, width});
}

// The icon goes to the row added last, so at least one row must exist.
void CStoreForm::AddRowIcon(u32 id, const StoreImage& image) { m_rows.back().icon = AddImage(id, image); }

void CStoreForm::AddField(u32 id, u32 label, u32 capacity, StoreFilter filter, u32 style) {
    // Input methods are enabled only for free text, not for filtered or masked fields.
    const bool isText = filter == STORE_FILTER_NONE && !(style & CTL_EDIT_MASKED);
    AddFilteredEdit(id, capacity, filter, style | (isText ? u32(CTL_EDIT_INPUT_METHODS) : 0));
    AddRow(label, {id});
}

HFrame CStoreForm::AddNumbers(u32 id, u32 first, u32 last) {
    HFrame list = FrameCreate(frame, 0, id, UiDropListProc);
    // Both ends are included, and the list stays empty if first is greater than last.
    for (u32 number = first; number <= last; ++number)
        CtlDropListAddItem(list, TextEncodePlain(StrFormatW(u"%u", number).c_str()), number);
    return list;
}

HFrame CStoreForm::AddMonths(u32 id) {
    HFrame list = FrameCreate(frame, 0, id, UiDropListProc);
    for (u32 month = 1; month <= 12; ++month)
        CtlDropListAddItem(list, ConstTimeGetMonthText(month, 0), month);
    return list;
}

void CStoreForm::ShowRows(std::initializer_list<u32> ids, bool show) {
    // Only a row's first id is compared. Ids without a row are ignored, and rows already in the
    // wanted state cause no new layout.
    for (const Row& row : m_rows)
        if (std::ranges::count(ids, row.ids[0]) && IsShown(row.ids[0]) != show) {
            FrameShow(Child(FIRST_LABEL + row.ids[0]), show);
            for (u32 id : row.ids)
                FrameShow(Child(id), show);
            // Hidden rows take no space in ArrangeRows, so the form's own size changes too.
            FrameUpdateSize(frame);
            FrameInvalidateLayout(frame);
        }
}

// The id must be the first of its row, or the label isn't found. Further fields of the row keep
// their state.
void CStoreForm::EnableRow(u32 id, bool enable) {
    FrameEnable(Child(id), enable);
    UiStyleText(Child(FIRST_LABEL + id), UI_FONT_BODY, enable ? UI_COLOR_TEXT : UI_COLOR_GREY);
}

// Places the labels in a column that is as wide as the widest one, and the fields of each row to the right of its
// label.
void CStoreForm::ArrangeRows(UiPlacer& placer) {
    constexpr f32 gap = 6, minHeight = 22;
    const FrameSize available = placer.remaining.Size();
    const f32 labelWidth = GetLabelWidth(available);
    for (const Row& row : m_rows) {
        const u32 firstField = row.ids[0];
        if (!IsShown(firstField))
            continue;
        // The first field decides the height of the whole row, which is at least 22.
        const f32 height = std::max(FrameGetDesiredSize(Child(firstField), available).height, minHeight);
        // Coordinates grow upwards, so y is the row's lower edge. With the top at 200 and a height
        // of 22, y is 178 and the next row starts at 172.
        const f32 y = placer.remaining.top - height;
        placer.AddGap(MARGINS_TOP, height + gap);
        // Measuring only needs the space taken from the placer, so no frame is moved.
        if (placer.isMeasuring)
            continue;

        const FrameSize icon = GetIconSize(row, available);
        const f32 fieldsLeft = placer.remaining.left + labelWidth + STORE_GAP;
        // From 0 to 300 with labels 80 wide and an icon of 32, the fields get 88 to 260 and the
        // icon starts at 268.
        const f32 fieldsRight = placer.remaining.right - (icon.width ? icon.width + STORE_GAP : 0);
        FrameSetRect(Child(FIRST_LABEL + firstField), {placer.remaining.left, y}, {labelWidth, height});
        PlaceFields(row, {fieldsLeft, y}, {fieldsRight - fieldsLeft, height});
        if (icon.width)
            FrameSetRect(row.icon, {fieldsRight + STORE_GAP, y + std::round((height - icon.height) / 2)}, icon);
    }
}

f32 CStoreForm::GetLabelWidth(FrameSize available) const {
    f32 width = 0;
    for (const Row& row : m_rows)
        width = std::max(width, FrameGetDesiredSize(Child(FIRST_LABEL + row.ids[0]), available).width);
    return width;
}

// Returns zeros if the row has no icon, or if the icon is hidden.
FrameSize CStoreForm::GetIconSize(const Row& row, FrameSize available) {
    if (!row.icon || !FrameIsShown(row.icon))
        return {};
    return FrameGetDesiredSize(row.icon, available);
}

// Places the fields of a row side by side, with gaps between them. The fields share the available width, but none is
// wider than the row's `width` if that is set.
void CStoreForm::PlaceFields(const Row& row, FramePoint corner, FrameSize size) {
    const f32 gap = STORE_GAP, fieldCount = f32(row.ids.size());
    // Two fields in a width of 208 get (208 + 8) / 2 - 8 = 100 each.
    f32 width = (size.width + gap) / fieldCount - gap;            // there is one gap fewer than fields
    if (row.width)
        width = std::min(row.width, width);
    // Rounding down keeps the fields within the row, and a row too narrow for its gaps gives zero
    // instead of a negative width.
    width = std::max(std::floor(width), 0.f);
    f32 x = corner.x;
    for (u32 id : row.ids) {
        FrameSetRect(Child(id), {x, corner.y}, {width, size.height});
        x += width + gap;
    }
}

u32 CStoreForm::GetLength(u32 id) const { return u32(Send(id, CTL_EDIT_GET_LENGTH)); }
u32 CStoreForm::GetNumber(u32 list) const { return u32(CtlDropListGetValue(Child(list))); }

// A hidden field reads as empty, even if text was typed before it was hidden. The span needs room
// for at least one character.
void CStoreForm::ReadField(u32 id, std::span<char16_t> text) const {
    text[0] = 0;
    if (IsShown(id))
        CtlEditGetText(Child(id), u32(text.size()), text.data());
}

void CStoreForm::ClearFields(std::initializer_list<u32> ids) {
    for (u32 id : ids)
        CtlEditSetText(Child(id), u"");
}

void CStoreForm::AddCountryAndState(u32 capacity, bool asksOtherCountry) {
    enum : u32 { TEXT_STATE = 36096, TEXT_COUNTRY = 36097, TEXT_OTHER = 40399 };
    UiCountryListCreate(frame, 0, COUNTRY);
    AddRow(TEXT_COUNTRY, {COUNTRY});
    if (asksOtherCountry)
        AddField(OTHER_COUNTRY, TEXT_OTHER, capacity);
    UiStateListCreate(frame, 0, STATE);
    AddRow(TEXT_STATE, {STATE});
    AddField(OTHER_STATE, TEXT_OTHER, capacity);
    // Reads both lists, so it has to follow their creation.
    ShowPlaceRows();
}

bool CStoreForm::HasStates() const { return UiPlaceListGetCode(Child(COUNTRY)) == u"US"; }
bool CStoreForm::IsOtherCountry() const {
    // The field for another country exists only if AddCountryAndState was asked for it. Without
    // it, the answer is false whatever the list says.
    return Child(OTHER_COUNTRY) && UiPlaceListGetCode(Child(COUNTRY)) == UI_PLACE_OTHER;
}
// A state list left on "other" stops counting once another country is selected.
bool CStoreForm::IsOtherState() const { return HasStates() && UiPlaceListGetCode(Child(STATE)) == UI_PLACE_OTHER; }

void CStoreForm::ShowPlaceRows() {
    ShowRows({OTHER_COUNTRY}, IsOtherCountry());
    ShowRows({STATE}, HasStates());
    ShowRows({OTHER_STATE}, IsOtherState());
}

// Where a name has to be typed, any text is enough.
bool CStoreForm::IsPlaceComplete() const {
    if (IsOtherCountry())
        return GetLength(OTHER_COUNTRY);
    if (IsOtherState())
        return GetLength(OTHER_STATE);
    return UiPlaceListGetCode(Child(COUNTRY)) != UI_PLACE_NONE;       // in the list of states, one is always selected
}

void CStoreForm::ReadCountryAndState(std::span<char16_t> country, std::span<char16_t> state,
                                     std::span<char16_t> otherState) const {
    StrCopyW(country.data(), UiPlaceListGetCode(Child(COUNTRY)).c_str(), country.size());
    // Without a visible state list, the state is reported as UI_PLACE_OTHER, and otherState is
    // empty unless its field is shown.
    StrCopyW(state.data(), IsShown(STATE) ? UiPlaceListGetCode(Child(STATE)).c_str() : UI_PLACE_OTHER, state.size());
    ReadField(OTHER_STATE, otherState);
}
