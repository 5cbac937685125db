/*
 * Builds a scrolling list of text styles and colours, and a page of sliders for the sound model.
 * The list is filled once, when its window is created, and no object is kept for it. The sound
 * page is an object whose child ids are computed from row numbers, so the id in a notification is
 * enough to find the row and its value text. Its distances live in a static table: a moved slider
 * writes there first, and then the texts and the sound engine are updated from the table.
 */
#include "Ui/DlgDev.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstFont.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

const char16_t* EncodePlain(const std::u16string& text) { return TextEncodePlain(text.c_str()); }

const char16_t* GetName(std::span<const char16_t* const> names, u32 index) {
    return index < names.size() ? names[index] : u"?";
}

// Lists the names of the effects. A question mark stands for those without a name.
std::u16string DescribeEffects(u32 effects) {
    // The position in this table is the bit number: Bold is 0x1, Inverse is 0x4 and Underline is
    // 0x100.
    static constexpr const char16_t* names[] = {u"Bold",   u"Hotkey",         u"Inverse",     u"Outline",  u"Shadow",
                                                u"Shadow Inverse", u"Shadow Soft", u"Strikeout", u"Underline"};
    if (!effects)
        return u"0";
    std::u16string list;
    const auto addName = [&](const char16_t* name) {
        if (!list.empty())
            list += u", ";
        list += name;
    };
    for (u32 bit = 0; bit < std::size(names); ++bit)
        if (effects >> bit & 1)
            addName(names[bit]);
    // The table covers bits 0 to 8, and all higher bits together add a single question mark. For
    // example, 0x205 has bits 0, 2 and 9 and gives "0x205 (Bold, Inverse, ?)".
    const u32 unknownEffects = effects >> std::size(names);
    if (unknownEffects)
        addName(u"?");
    return StrFormatW(u"0x%x (%s)", effects, list.c_str());
}

std::u16string DescribeStyle(u32 index) {
    static constexpr const char16_t* styles[] = {
        u"BODY",     u"BODY_EMPHASIS", u"BODY_DEEMPHASIS", u"CONTROL",    u"CONTROL_DISABLED", u"CONTROL_HIGHLIGHT",
        u"TITLEBAR", u"HEADER_1",      u"HEADER_2",        u"BANNER_SUB", u"BANNER",           u"CINECAPTION"};
    // The fonts have an order of their own: number 2 is TITLEBAR here but BODY_DEEMPHASIS among
    // the styles. This table is for the style's fontId, not for the index of the style.
    static constexpr const char16_t* fonts[] = {u"BODY",     u"BODY_EMPHASIS", u"TITLEBAR",   u"HEADER_1",
                                                u"HEADER_2", u"CINECAPTION",   u"BANNER_SUB", u"BANNER"};
    const TextStyle& style = ConstTxtStyleGet(index);
    const Color32 color = style.color;
    return StrFormatW(
        u"    * Style: %s (%d)\n    * Font: %s (%d)\n    * Effects: %s\n"
        u"    * Color (RGB): 0x%X%X%X (%u, %u, %u)\n    * Height: %.1f\n\n",
        GetName(styles, index), index, GetName(fonts, style.fontId), style.fontId,
        DescribeEffects(style.effects).c_str(), color.r, color.g, color.b, color.r, color.g, color.b,
        FrameGetFontIdHeight(index));
}

void AddTextStyle(HFrame list, u32 style) {
    constexpr u32 sampleText = 41;
    HFrame sample = CtlFrameListAddItem(list, UI_STYLE_RESIZE_PARENT, 0, CtlTextProc, TextEncodeId(sampleText));
    FrameSetFont(sample, style);
    HFrame description = CtlFrameListAddItem(list, UI_STYLE_RESIZE_PARENT, 0, CtlTextProc);
    CtlTextSetLiteral(description, DescribeStyle(style).c_str());
    // The description has the same font and colour for each style, so it stays readable whatever
    // the sample above it looks like.
    UiStyleText(description, UI_FONT_BODY, 0xFFC7F0FE);
}

// Shows the name of a colour in that colour.
void AddTextColor(HFrame list, const char16_t* color) {
    const char16_t* text = EncodePlain(StrFormatW(u"<c=%s>%s</c>", color, color));
    FrameSetFont(CtlFrameListAddItem(list, UI_STYLE_RESIZE_PARENT, 0, CtlTextMlProc, text), UI_FONT_BANNER);
}

// Shows a sample and a description of each text style, and the colours that text can have.
void ListTextStyles(HFrame dialog) {
    static constexpr const char16_t* colors[] = {
        u"@CinName",    u"@ItemCommon", u"@ItemEnhance",  u"@ItemUncommon", u"@ItemRare",
        u"@ItemUnique", u"@ItemDull",   u"@ItemBasic",    u"@ItemBonus",    u"@ItemAssign",
        u"@ItemCustom", u"@ItemRestrict", u"@Label",      u"@Quest",        u"@Warning"};
    const CtlContent content = {0, CtlFrameListProc};
    const u32 viewStyle = CTL_VIEW_VERTICAL | UI_STYLE_RESIZE_PARENT | FRAME_STYLE_FILL;
    HFrame list = CtlViewGetContent(FrameCreate(dialog, viewStyle, 0, UiViewProc, &content));
    for (u32 style = 0; style < ConstTxtStyleCount; ++style)
        AddTextStyle(list, style);
    for (const char16_t* color : colors)
        AddTextColor(list, color);
    FrameAddProc(dialog, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y | UI_DIALOG_TITLE);
    FrameSetTitle(dialog, EncodePlain(u"DlgDevText"));
}

// The sound categories, in the order of their numbers.
constexpr const char16_t* SOUND_CATEGORIES[] = {u"default", u"fires",   u"watfall", u"shrine",  u"skillb", u"skills",
                                                u"skillw",  u"axehit",  u"hamhit",  u"swohit",  u"arrhit", u"maghit",
                                                u"woosh",   u"plyvoc",  u"monvoc",  u"ambloop", u"ambone", u"feet",
                                                u"chamhit", u"caxehit", u"cmaghit", u"carrhit", u"speech"};

// Each row has a label, a slider and a text control with its value, with consecutive ids. The rows for the distances of
// the sound model come first, then two lines of text, and then the rows for the volumes.
class CDevSound final : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlTipProc, FRAME_STYLE_WINDOW};

    // Creates a slider for each distance of the sound model, and for the volume of each category.
    void OnCreate(FrameArg) override {
        constexpr CtlRange volumes = {-4000, 0};
        FrameSetTitle(frame, EncodePlain(u"DlgDevSound"));
        // The ids run through the page without gaps: 0 to 11 for the distance rows, 12 and 13 for
        // the two lines of text, and from 14 on for the categories. OnChildNotify relies on this
        // layout.
        u32 id = 0;
        for (const Distance& row : s_distances) {
            AddRow(id, row.name, row.range, row.value);
            id += IDS_PER_ROW;
        }
        AddResultLine(MINIMUM_LINE);
        AddResultLine(MAXIMUM_LINE);
        id = FIRST_CATEGORY;
        for (const char16_t* category : SOUND_CATEGORIES) {
            AddRow(id, category, volumes, 0);
            id += IDS_PER_ROW;
        }
        // This comes after the last row, when m_y and m_form are final. The 4 + 2 + 23 rows bring
        // m_y from 24 to 720, and the extra ROW leaves a margin at the bottom, for a height of
        // 744. OnMeasure must report the same size.
        FrameDefineForm(frame, u"GmView-DlgDevSound", WIDTH, m_y + ROW, u32(m_form.size()), m_form.data());
        ShowDistances();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_SLIDER_NOTIFY_MOVE)
            return;
        // The value text is found from the slider's id alone. The second category has the ids 17
        // to 19, so slider 18 leads to 18 - 1 + 2 = 19.
        if (notify.childId >= FIRST_CATEGORY)
            return SetText(notify.childId - SLIDER + VALUE_TEXT, StrFormatW(u"%d", notify.a.S32()));
        // The division drops the control's place in the row: slider 7 gives 7 / 3 = 2, which is
        // MAXIMUM. This works because the distance rows start at id 0.
        s_distances[notify.childId / IDS_PER_ROW].value = notify.a.S32();
        ShowDistances();
        constexpr f32 unitsPerFoot = 12;
        // All four values are sent, whichever slider moved. The first three are fractions and the
        // last is in units: the initial table gives 1, 0.3, 12 and 90 * 12 = 1080.
        SndSetDistanceModel(GetFraction(FALL_OFF), GetFraction(MINIMUM), GetFraction(MAXIMUM),
                            f32(s_distances[DEFAULT_DISTANCE].value) * unitsPerFoot);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {WIDTH, f32(m_y + ROW)}; }

private:
    enum : u32 { FALL_OFF, MINIMUM, MAXIMUM, DEFAULT_DISTANCE };
    enum : u32 { LABEL, SLIDER, VALUE_TEXT, IDS_PER_ROW };        // the controls of a row, relative to its first id
    // The 4 is the number of rows in s_distances. Another distance needs a larger number here, or
    // its ids would collide with those of the two lines.
    enum : u32 { MINIMUM_LINE = 4 * IDS_PER_ROW, MAXIMUM_LINE, FIRST_CATEGORY };
    // A row reaches exactly to the right edge: 20 + 64 + 256 + 64 = 404.
    static constexpr s32 WIDTH = 404, ROW = 24, LEFT = 20, TEXT_WIDTH = 64, SLIDER_WIDTH = 256;
    struct Distance { const char16_t* name; CtlRange range; s32 value; };
    // The order must match the enum of row numbers above. The table is static, so the values
    // outlast the window: when it is opened again, the sliders start where they were left.
    static inline Distance s_distances[] = {{u"FallOff", {0, 1000}, 100}, {u"MinDist", {0, 100}, 30},
                                            {u"MaxDist", {1, 10000}, 1200}, {u"DefDist", {1, 500}, 90}};

    static f32 GetFraction(u32 row) { return f32(s_distances[row].value) / 100; }
    void SetText(u32 id, const std::u16string& text) { CtlTextSetLiteral(Child(id), text.c_str()); }

    // Creates the three controls of a row below the previous one.
    void AddRow(u32 firstId, const char16_t* name, CtlRange range, s32 value) {
        const u32 labelId = firstId + LABEL, sliderId = firstId + SLIDER, valueId = firstId + VALUE_TEXT;
        CtlTextSetLiteral(AddText(labelId, nullptr), name);
        FrameCreate(frame, 0, sliderId, UiSliderProc);
        Send(sliderId, CTL_SLIDER_SET_RANGE, &range);
        Send(sliderId, CTL_SLIDER_SET_POS, value);
        // Already right for a volume, which starts at 0. ShowDistances replaces it in the distance
        // rows.
        CtlTextSetLiteral(AddText(valueId, nullptr), u"0");
        AddToForm(labelId, LEFT, TEXT_WIDTH);
        AddToForm(sliderId, LEFT + TEXT_WIDTH, SLIDER_WIDTH);
        AddToForm(valueId, LEFT + TEXT_WIDTH + SLIDER_WIDTH, TEXT_WIDTH);
        m_y += ROW;
    }
    // Creates a line of text, which ShowDistances fills in.
    void AddResultLine(u32 id) {
        AddText(id, nullptr);
        AddToForm(id, LEFT, 192);
        m_y += ROW;
    }
    void AddToForm(u32 id, s32 x, s32 width) {
        m_form.push_back({.childId = s32(id), .x = x, .y = m_y, .width = width, .height = ROW});
    }

    // Takes the numbers from s_distances and not from the sliders, so the table must be updated
    // first. With a default distance of 90 feet, a minimum of 30% is shown as 27.00' and a maximum
    // of 1200% as 1080.00'.
    void ShowDistances() {
        SetRowText(FALL_OFF, StrFormatW(u"%.2f", GetFraction(FALL_OFF)));
        SetRowText(MINIMUM, StrFormatW(u"%u%%", s_distances[MINIMUM].value));
        SetRowText(MAXIMUM, StrFormatW(u"%u%%", s_distances[MAXIMUM].value));
        const s32 defaultFeet = s_distances[DEFAULT_DISTANCE].value;
        SetRowText(DEFAULT_DISTANCE, StrFormatW(u"%u'", defaultFeet));
        // The minimum and the maximum are relative to the default distance. These lines show them in feet.
        SetText(MINIMUM_LINE, StrFormatW(u"DefMinDist: %.2f'", f32(defaultFeet) * GetFraction(MINIMUM)));
        SetText(MAXIMUM_LINE, StrFormatW(u"DefMaxDist: %.2f'", f32(defaultFeet) * GetFraction(MAXIMUM)));
    }
    void SetRowText(u32 row, const std::u16string& text) { SetText(IDS_PER_ROW * row + VALUE_TEXT, text); }

    std::vector<FrameControl> m_form;
    s32 m_y = ROW;                                // of the next row
};

}  // namespace

// Child 0, which is measured here, is the view that ListTextStyles creates with that id, so the
// window takes its size from the view.
intptr_t DlgDevTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, nullptr, FRAME_STYLE_WINDOW))
        return 0;
    if (msg.message == FRAME_MSG_CREATE)
        ListTextStyles(msg.frame);
    else if (msg.message == FRAME_MSG_MEASURE)
        UiCtlMeasureChild(msg.frame, 0, a.Ref<FrameMeasureMsg>());
    return 0;
}

intptr_t DlgDevSoundProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDevSound>(msg, a, b); }
