#pragma once
#include "Ui/Store/StoreControls.h"

// A form with rows of fields, each with a label. A row is identified by the id of its first field.
class CStoreForm : public CStorePage {
public:
    static constexpr u32 NOTIFY_COMPLETE = 6;     // a: whether the form is complete; sent after every change

protected:
    ~CStoreForm() = default;

    // `width` is that of each field. By default, the fields share the available width.
    void AddRow(u32 label, std::initializer_list<u32> ids, f32 width = 0);
    void AddRowIcon(u32 id, const StoreImage& image);             // at the end of the last row, beside its fields
    void AddField(u32 id, u32 label, u32 capacity, StoreFilter filter = STORE_FILTER_NONE, u32 style = 0);
    HFrame AddNumbers(u32 id, u32 first, u32 last);    // drop-down list of numbers, which are also its values
    HFrame AddMonths(u32 id);
    void ShowRows(std::initializer_list<u32> ids, bool show);
    void EnableRow(u32 id, bool enable);
    void ArrangeRows(UiPlacer& placer);

    bool IsShown(u32 id) const { return FrameIsShown(Child(id)); }
    u32  GetLength(u32 id) const;
    u32  GetNumber(u32 list) const;
    void ReadField(u32 id, std::span<char16_t> text) const;       // empty if the field is hidden
    void ClearFields(std::initializer_list<u32> ids);

    // The drop-down lists for country and state, and the fields for typing a country or state that isn't in the list.
    enum : u32 { COUNTRY = 40, OTHER_COUNTRY, STATE, OTHER_STATE };
    void AddCountryAndState(u32 capacity, bool asksOtherCountry);
    void ShowPlaceRows();                         // those that the selected country and state need
    bool IsPlaceComplete() const;
    void ReadCountryAndState(std::span<char16_t> country, std::span<char16_t> state,
                             std::span<char16_t> otherState) const;

private:
    static constexpr u32 FIRST_LABEL = 100;
    struct Row {
        std::vector<u32> ids;
        f32 width;
        HFrame icon = 0;
    };
    std::vector<Row> m_rows;

    bool HasStates() const;
    bool IsOtherCountry() const;                  // typed by the player, because it isn't in the list
    bool IsOtherState() const;
    f32 GetLabelWidth(FrameSize available) const;
    static FrameSize GetIconSize(const Row& row, FrameSize available);
    void PlaceFields(const Row& row, FramePoint corner, FrameSize size);
};
