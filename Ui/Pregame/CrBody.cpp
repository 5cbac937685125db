#include "Base/rtl/File.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTrans.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCli.h"
#include "Ui/Game/Item/GmCtlColorPick.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Pregame/CrPage.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPregame.h"
#include "Ui/UiSkin.h"

#include <array>

// The controls for the character's height and for the colours of its outfit.

namespace {

constexpr f32 THUMB_HEIGHT = 32;

// A slider for the height. Its thumb is a line from the character's head to the knob on the right.
class CHeightSlider : public CUiCtl {
public:
    static constexpr UiBase BASE = {CtlSliderProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CHeightSlider::DrawPart>(FRAME_MSG_DRAW_PART),
            On<&CHeightSlider::QueryMetrics>(CTL_SLIDER_QUERY_METRICS),
        };
    }

    void OnCreate(FrameArg) override { FrameRegisterMessage(frame, FRAME_MSG_DRAW); }
    void OnRender(f32 seconds) override {
        m_seconds += seconds;
        MoveThumbTexture();
    }
    // Draws the thumb.
    intptr_t DrawPart(const FrameDrawPartMsg& part) {
        constexpr f32 endWidth = 87;                // of the texture; only the part between its ends is stretched
        if (part.part != CTL_SLIDER_PART_THUMB)
            return 0;
        HGrModel thumb = nullptr;
        FrameAddNineSliceEx(frame, part.rect, {endWidth, 0, endWidth, 0}, FileIdToName(UI_FILE_SIZE_TRACK), {256, 32},
                            UI_ART_BLEND, UI_ART_TEXTURE | GR_LAYER_TRANSFORMED, u32(part.layer), &thumb);
        m_thumb.reset(thumb);
        MoveThumbTexture();
        return 0;
    }
    intptr_t QueryMetrics(CtlSliderMetrics& metrics) {
        metrics = {0, FrameGetGeometry(frame).size.width, THUMB_HEIGHT};
        return 0;
    }

private:
    HandlePtr<HGrModel> m_thumb;
    f32 m_seconds = 0;

    // The texture swings slowly from side to side.
    void MoveThumbTexture() const {
        constexpr f32 radiansPerSecond = 5.737337f, amplitude = 0.011021f;
        if (!m_thumb)
            return;
        const GrTransScope texture(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, {std::sin(m_seconds * radiansPerSecond) * amplitude, 0, 0});
        GrModelSetTexTransform(m_thumb.get(), 0);
    }
};

// Where the character's head is on the screen at the minimum and the maximum height, from -1 (bottom) to 1 (top).
struct HeadRange {
    f32 lowest = 0, highest = 0;
    bool operator==(const HeadRange&) const = default;
};

// The right half of the screen, with the slider for the height. Vertical sliders have their minimum at the top, so the
// slider's value is the negated size.
class CBodyScale : public CCrPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CBodyScale::ShowSize>(CR_NOTICE_APPEARANCE, CR_NOTICE_SEX),
        };
    }

    void OnShow(bool shown) override {
        if (shown)
            FrameAnimateAlpha(frame, FRAME_FADE_FROM_START, 0, 1, 1);
    }
    void OnLayoutChildren(const FrameClientSizeMsg&) override { m_placedRange = {}; }      // OnRender places them again
    // Keeps the slider next to the character while the camera moves. It is hidden if the head would be off-screen at
    // the minimum or maximum height.
    void OnRender(f32) override {
        if (!FrameIsVisible(frame))
            return;
        const HeadRange headRange = GetHeadRange();
        const bool isOnScreen = headRange != HeadRange{} && headRange.lowest >= -1 && headRange.highest <= 1;
        if (isOnScreen != m_isSliderShown) {
            m_isSliderShown = isOnScreen;
            UiFadeTo(Child(CHILD_SLIDER), isOnScreen, 1);
        }
        // The slider doesn't follow small movements.
        const f32 movement = std::abs(headRange.highest - m_placedRange.highest);
        const bool hasMoved = movement > 0.1f * std::abs(m_placedRange.highest);
        if (isOnScreen && hasMoved)
            PlaceSlider(headRange);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0) || m_maxY <= m_minY)
            return;
        const f32 right = content.width;
        UiDrawImage(frame, {right - 48, m_minY - 40, right + 16, m_maxY + 40}, UI_FILE_SIZE_BAND, {32, 32}, 0);
        FrameAddNineSlice(frame, {right - 32, m_minY, right, m_maxY}, FileIdToName(UI_FILE_SIZE_MARKER), {32, 32},
                          UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        const bool hasMoved = notify.code == CTL_SLIDER_NOTIFY_MOVE || notify.code == CTL_SLIDER_NOTIFY_DONE;
        if (notify.childId != CHILD_SLIDER || !hasMoved)
            return;
        m_context->SetAppearanceField(CHAR_SIZE, u32(-notify.a.S32()));
        UiPlaySound(FileIdToName(UI_SOUND_SLIDE), false);
    }

    void ShowSize() {
        Send(CHILD_SLIDER, CTL_SLIDER_SET_POS, -CrLookGetSize(m_context->GetAppearance()));
    }

private:
    enum : u32 { CHILD_LABEL, CHILD_SLIDER };
    HeadRange m_placedRange;                        // for which the slider was placed
    f32  m_minY = 0, m_maxY = 0;                    // of the thumb's centre, at the minimum and maximum height
    bool m_isSliderShown = false;

    HeadRange GetHeadRange() const {
        Vec2 extent;
        FrameSendMessage(m_context->pregame, UI_PREGAME_GET_EXTENT, &extent);
        return {.lowest = extent.x, .highest = extent.y};
    }
    // Places the slider so that its thumb is always a little below the top of the character's head.
    void PlaceSlider(const HeadRange& headRange) {
        constexpr f32 thumbBelowHead = 32, labelAboveHead = 82, labelFromRight = 144;
        constexpr FrameSize labelSize = {104, 26};
        m_placedRange = headRange;
        const FrameSize size = FrameGetGeometry(frame).size;
        const auto getThumbY = [&](f32 head) { return size.height / 2 * (head + 1) - thumbBelowHead; };
        m_minY = getThumbY(headRange.lowest);
        m_maxY = getThumbY(headRange.highest);
        FrameSetRect(Child(CHILD_SLIDER), {0, m_minY - THUMB_HEIGHT / 2}, {size.width, m_maxY - m_minY + THUMB_HEIGHT});
        const f32 lowestHeadY = m_minY + thumbBelowHead;
        FrameSetRect(Child(CHILD_LABEL), {size.width - labelFromRight, lowestHeadY + labelAboveHead}, labelSize);
        FrameInvalidate(frame);
    }
    void Build() override {
        constexpr u32 labelText = 418;
        constexpr CtlRange range = {-CR_MAX_SIZE, -CR_MIN_SIZE};
        CrAddLabel(frame, CHILD_LABEL, labelText);
        FrameSetAlpha(FrameCreate(frame, CTL_SLIDER_VERTICAL, CHILD_SLIDER, UiCtlInstance<CHeightSlider>), 0);
        Send(CHILD_SLIDER, CTL_SLIDER_SET_RANGE, &range);
        ShowSize();
        RegisterMessages({FRAME_MSG_DRAW});
    }
};

// Returns true for the two professions whose headgear can't be dyed.
bool HasUndyeableHead(u32 profession) { return profession == 6 || profession == 9; }

// Selects the dye for one piece of the outfit. Its child id is the CrSlot.
class CDyePicker : public CCrPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDyePicker::OnItemChanged>(CR_NOTICE_ITEM),
            On<&CDyePicker::Update>(CR_NOTICE_SEX, CR_NOTICE_PROFESSION),
        };
    }

    // Applies a dye, or shows or hides the helm. A new dye for the helm also shows it.
    void OnChildNotify(const FrameNotify& notify) override {
        const bool isToggle = notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED;
        if (notify.Is(CHILD_COLORS, COLOR_PICK_NOTIFY_CHOSEN)) {
            m_context->SetSlotColor(GetSlot(), m_dyes[notify.a.U32()]);
            if (GetSlot() == CR_HEAD) {
                Send(CHILD_SHOW_HELM, CTL_BTN_SET_CHECKED, true);
                m_context->ShowHelm(true);
            }
        } else if (notify.childId == CHILD_SHOW_HELM && isToggle) {
            m_context->ShowHelm(notify.code == CTL_BTN_NOTIFY_CHECKED);
        } else {
            return;
        }
        UiPlaySound(FileIdToName(UI_SOUND_PICK), false);
    }

    void OnItemChanged(u32 slot) {
        if (slot == GetSlot())
            Update();
    }
    // Shows the item and its dye. Some headgear has no dyes to choose from.
    void Update() {
        ItemImageSetItem(Child(CHILD_ICON), 0);   // draws it again, because it may have changed for the same item
        ItemImageSetItem(Child(CHILD_ICON), CrContext::GetSlotItem(GetSlot()));
        const u32 dyeIndex = u32(CrFindDyeIndex(m_context->GetSlotColor(GetSlot())));
        const ColorPickSetRecord colors = {.colors = m_dyes.data(), .selected = dyeIndex};
        Send(CHILD_COLORS, COLOR_PICK_SET_COLORS, &colors);
        FrameShow(Child(CHILD_COLORS), IsDyeable());
        FrameApplyForm(frame, GetForm());
    }

private:
    enum : u32 { CHILD_SHOW_HELM, CHILD_ICON, CHILD_COLORS };
    std::array<u32, CR_DYE_COUNT> m_dyes;

    u32 GetSlot() const { return FrameGetChildId(frame); }
    bool IsDyeable() const { return GetSlot() != CR_HEAD || !HasUndyeableHead(m_context->GetProfession()); }
    const char16_t* GetForm() const {
        if (!IsDyeable())
            return u"CharCreate-ItemColorNoHelmColor";
        return GetSlot() == CR_HEAD ? u"CharCreate-ItemColorPickHead" : u"CharCreate-ItemColorPick";
    }

    void Build() override {
        constexpr u32 showHelmText = 409, rowCount = 2;
        for (u32 i = 0; i < CR_DYE_COUNT; ++i)
            m_dyes[i] = ConstItemColorCreationDye(i);
        const ItemImageCreateRecord icon = {ITEM_IMAGE_BARE | ITEM_IMAGE_NO_TIP};
        UiIgnoreMouse(FrameCreate(frame, 0, CHILD_ICON, GmCtlItemImageProc, &icon, u"ItemIcon"));
        const ColorPickCreateRecord colors = {.colors = m_dyes.data(), .mode = COLOR_PICK_DYES, .isFirstBlank = false,
                                              .count = CR_DYE_COUNT, .rows = rowCount, .selected = COLOR_PICK_NONE};
        FrameCreate(frame, 0, CHILD_COLORS, GmCtlColorPickProc, &colors, u"Colors");
        if (GetSlot() == CR_HEAD)
            FrameCreate(frame, CTL_BTN_CHECK, CHILD_SHOW_HELM, UiCtlBtnProc, TextEncodeId(showHelmText), u"ShowHead");
        Update();
    }
};

// Shows a dye picker for each piece of the outfit. The one that was last under the pointer is highlighted.
class CItemColor : public CCrPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CItemColor::OnMouseOverChanged>(FRAME_MSG_MOUSE_OVER_CHANGED),
            On<&CItemColor::OnProfession>(CR_NOTICE_PROFESSION),
        };
    }

    void OnMouseOverChanged(const FrameMouseOverMsg& over) {
        const HFrame hovered = over.frame;
        for (u32 slot = 0; hovered && slot < PICKER_COUNT; ++slot)
            if (hovered == Child(slot) || FrameContains(Child(slot), hovered))
                Highlight(slot);
    }
    void OnProfession() {
        constexpr u32 lightlyDressedProfession = 6;
        const bool isHeadUndyeable = HasUndyeableHead(m_context->GetProfession());
        Highlight(m_context->GetProfession() == lightlyDressedProfession ? CR_TORSO : CR_HEAD);
        FrameApplyForm(frame, isHeadUndyeable ? u"CharCreate-ItemColorGroupNoHelmColor" : u"CharCreate-ItemColorGroup");
    }

private:
    static constexpr u32 PICKER_COUNT = CR_FEET + 1;

    void Build() override {
        constexpr u32 firstLabelText = 385;
        constexpr const char16_t* names[PICKER_COUNT] = {u"Head", u"Torso", u"Legs", u"Hands", u"Feet"};
        for (u32 slot = 0; slot < PICKER_COUNT; ++slot) {
            FrameAddProc(FrameCreate(frame, 0, slot, UiCtlInstance<CDyePicker>, m_context, names[slot]), UiCtlTipProc);
            const std::u16string labelName = std::u16string(names[slot]) + u"Label";
            CrAddLabel(frame, PICKER_COUNT + slot, firstLabelText + slot, labelName.c_str());
        }
        OnProfession();
    }
    void Highlight(u32 highlighted) {
        for (u32 slot = 0; slot < PICKER_COUNT; ++slot)
            UiFadeTo(Child(slot), slot == highlighted ? 1 : 0.1f, 0.25f);
    }
};

}  // namespace

intptr_t CrBodyScaleProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBodyScale>(msg, a, b); }
intptr_t CrItemColorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CItemColor>(msg, a, b); }
