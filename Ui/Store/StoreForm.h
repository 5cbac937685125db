#pragma once
#include "Ui/Store/StoreControls.h"

// Rows of a label and its fields. The row's id is that of its first field.
class CStoreForm : public CStorePage {
public:
    static constexpr u32 NOTIFY_COMPLETE = 6;     // a: whether it is; after every change

protected:
    ~CStoreForm() = default;

    void AddRow(u32 label, std::initializer_list<u32> ids, f32 width = 0);       // 0: they share what there is
    void AddSign(u32 id, const StorePicture& picture);            // at the end of the last row, which makes room for it
    void AddField(u32 id, u32 label, u32 capacity, StoreFilter filter = STORE_ANY, u32 style = 0);
    HFrame AddNumbers(u32 id, u32 first, u32 last);               // drop lists whose values are the numbers
    HFrame AddMonths(u32 id);
    void ShowRows(std::initializer_list<u32> ids, bool show);
    void EnableRow(u32 id, bool enable);
    void ArrangeRows(UiPlacer& placer);

    bool IsShown(u32 id) const { return FrameIsShown(Child(id)); }
    u32  Length(u32 id) const;
    u32  Number(u32 list) const;
    void Read(u32 id, std::span<char16_t> out) const;             // a hidden field is empty
    void Empty(std::initializer_list<u32> ids);

    // Country and state, with a field for each that isn't in its list.
    enum : u32 { COUNTRY = 40, OTHER_COUNTRY, STATE, OTHER_STATE };
    void AddPlace(u32 otherCapacity, bool asksOtherCountry);
    bool CheckPlace();                            // shows the rows that it needs
    void ReadPlace(std::span<char16_t> country, std::span<char16_t> state, std::span<char16_t> otherState) const;

private:
    static constexpr u32 FIRST_LABEL = 100;
    struct Row {
        std::vector<u32> ids;
        f32 width;
        HFrame sign = 0;
    };
    std::vector<Row> m_rows;
};
