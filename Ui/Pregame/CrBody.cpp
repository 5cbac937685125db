#include "Base/rtl/File.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Graphics/GrModel.h"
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

// How tall the character is, and the colours of its outfit.

namespace {

constexpr f32 THUMB_HEIGHT = 32;

// Its thumb is a line from the figure's head to the knob at the right.
class CGauge : public CUiCtl {
public:
    void OnCreate(FrameArg) override { FrameRegisterMessage(frame, FRAME_MSG_DRAW); }
    void OnRender(f32 seconds) override {
        m_clock += seconds;
        if (!m_thumb)
            return;
        const GrTransScope texture(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, {std::sin(m_clock * 5.737337f) * 0.011021f, 0, 0});
        GrModelSetTexTransform(m_thumb.get(), 0);
    }
    intptr_t DrawPart(FrameArg a, FrameArg) {
        constexpr u32 moves = 0x800;
        constexpr f32 ends = 87;                    // as long as in the picture; what lies between is stretched
        const auto& part = a.Ref<FrameDrawPartMsg>();
        if (part.part != CTL_SLIDER_PART_THUMB)
            return 0;
        HGrModel thumb = nullptr;
        FrameAddNineSliceEx(frame, part.rect, {ends, 0, ends, 0}, FileIdToName(UI_FILE_SIZE_TRACK), {256, 32},
                            UI_ART_BLEND, UI_ART_TEXTURE | moves, u32(part.layer), &thumb);
        m_thumb.reset(thumb);
        return OnRender(0), 0;
    }
    intptr_t QueryMetrics(FrameArg a, FrameArg) {
        return a.Ref<CtlSliderMetrics>() = {0, FrameGetGeometry(frame).size.width, THUMB_HEIGHT}, 0;
    }
    static constexpr UiMessage<CGauge> MESSAGES[] = {{FRAME_MSG_DRAW_PART, &CGauge::DrawPart},
                                                     {CTL_SLIDER_QUERY_METRICS, &CGauge::QueryMetrics}};

private:
    HandlePtr<HGrModel> m_thumb;
    f32 m_clock = 0;
};

intptr_t GaugeProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        a.Ref<FrameProcQuery>().baseProc = CtlSliderProc;
    return UiCtlInstance<CGauge>(msg, a, b);
}

// The right half of the screen. A vertical slider has its minimum at the top, so it holds the size negated.
class CBodyScale : public CCrPage {
public:
    void OnShow(bool shown) override {
        if (shown)
            FrameAnimateAlpha(frame, FRAME_FADE_FROM_START, 0, 1, 1);
    }
    void OnLayoutChildren(const FrameClientSizeMsg&) override { m_extent = {}; }
    void OnRender(f32) override {
        if (!FrameIsVisible(frame))
            return;
        Vec2 extent;
        FrameSendMessage(m_context->pregame, UI_PREGAME_GET_EXTENT, &extent);
        const bool isValid = extent != Vec2{} && extent.x >= -1 && extent.y <= 1;
        if (std::exchange(m_isValid, isValid) != isValid)
            UiFadeTo(Child(CHILD_GAUGE), isValid, 1);
        if (!isValid || std::abs(extent.y - m_extent.y) <= 0.1f * std::abs(m_extent.y))
            return;
        m_extent = extent;
        constexpr f32 below = 32;                   // the figure's ends
        const auto [width, height] = FrameGetGeometry(frame).size;
        m_low = height / 2 * (extent.x + 1) - below;
        m_high = height / 2 * (extent.y + 1) - below;
        FrameSetRect(Child(CHILD_GAUGE), {0, m_low - THUMB_HEIGHT / 2}, {width, m_high - m_low + THUMB_HEIGHT});
        FrameSetRect(Child(CHILD_LABEL), {width - 144, m_low + below + 82}, {104, 26});
        FrameInvalidate(frame);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0) || m_high <= m_low)
            return;
        const f32 right = content.width;
        UiDrawImage(frame, {right - 48, m_low - 40, right + 16, m_high + 40}, UI_FILE_SIZE_BAND, {32, 32}, 0);
        FrameAddNineSlice(frame, {right - 32, m_low, right, m_high}, FileIdToName(UI_FILE_SIZE_MARKER), {32, 32},
                          UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        const bool hasMoved = notify.code == CTL_SLIDER_NOTIFY_MOVE || notify.code == CTL_SLIDER_NOTIFY_DONE;
        if (notify.childId != CHILD_GAUGE || !hasMoved)
            return;
        m_context->SetAppearanceField(CHAR_SIZE, u32(-notify.a.S32()));
        UiPlaySound(FileIdToName(UI_SOUND_SLIDE), false);
    }

    intptr_t ShowSize(FrameArg = {}, FrameArg = {}) {
        return Send(CHILD_GAUGE, CTL_SLIDER_SET_POS, -CrLookGetSize(m_context->GetAppearance()));
    }
    static constexpr UiMessage<CBodyScale> MESSAGES[] = {{CR_NOTICE_APPEARANCE, &CBodyScale::ShowSize},
                                                         {CR_NOTICE_SEX, &CBodyScale::ShowSize}};

private:
    enum : u32 { CHILD_LABEL, CHILD_GAUGE };
    Vec2 m_extent;                                // for which the gauge was placed
    f32  m_low = 0, m_high = 0;
    bool m_isValid = false;

    void Build() override {
        constexpr u32 label = 418;
        constexpr CtlRange range = {-CR_MAX_SIZE, -CR_MIN_SIZE};
        CrAddLabel(frame, CHILD_LABEL, label);
        FrameSetAlpha(FrameCreate(frame, CTL_SLIDER_VERTICAL, CHILD_GAUGE, GaugeProc), 0);
        Send(CHILD_GAUGE, CTL_SLIDER_SET_RANGE, &range);
        ShowSize();
        RegisterMessages({FRAME_MSG_DRAW});
    }
};

// What two professions wear on their heads takes no dye.
bool HasPlainHead(u32 profession) { return profession == 6 || profession == 9; }

// One piece of the outfit; its child id is the CrSlot.
class CDyePicker : public CCrPage {
public:
    void OnChildNotify(const FrameNotify& notify) override {
        const bool isToggle = notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED;
        if (notify.childId == CHILD_COLORS && notify.code == COLOR_PICK_NOTIFY_CHOSEN) {
            m_context->SetSlotColor(Slot(), m_dyes[notify.a.U32()]);
            if (Slot() == CR_HEAD) {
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

    intptr_t OnItem(FrameArg a, FrameArg) { return a.U32() == Slot() ? Update() : 0; }
    intptr_t Update(FrameArg = {}, FrameArg = {}) {
        ItemImageSetItem(Child(CHILD_ICON), 0);   // the same item may have another picture now
        ItemImageSetItem(Child(CHILD_ICON), CrContext::GetSlotItem(Slot()));
        const ColorPickSetRecord colors = {m_dyes.data(), u32(CrFindDyeIndex(m_context->GetSlotColor(Slot())))};
        Send(CHILD_COLORS, COLOR_PICK_SET_COLORS, &colors);
        const bool isHead = Slot() == CR_HEAD, isPlain = isHead && HasPlainHead(m_context->GetProfession());
        FrameShow(Child(CHILD_COLORS), !isPlain);
        FrameApplyForm(frame, isPlain  ? u"CharCreate-ItemColorNoHelmColor"
                              : isHead ? u"CharCreate-ItemColorPickHead"
                                       : u"CharCreate-ItemColorPick");
        return 0;
    }
    static constexpr UiMessage<CDyePicker> MESSAGES[] = {
        {CR_NOTICE_ITEM, &CDyePicker::OnItem}, {CR_NOTICE_SEX, &CDyePicker::Update},
        {CR_NOTICE_PROFESSION, &CDyePicker::Update}};

private:
    enum : u32 { CHILD_SHOW_HELM, CHILD_ICON, CHILD_COLORS };
    std::array<u32, CR_DYE_COUNT> m_dyes;

    u32 Slot() const { return FrameGetChildId(frame); }

    void Build() override {
        constexpr u32 showHelm = 409, rows = 2;
        for (u32 i = 0; i < CR_DYE_COUNT; ++i)
            m_dyes[i] = ConstItemColorCreationDye(i);
        const ItemImageCreateRecord icon = {ITEM_IMAGE_BARE | ITEM_IMAGE_NO_TIP};
        FrameSetMouseFlags(FrameCreate(frame, 0, CHILD_ICON, GmCtlItemImageProc, &icon, u"ItemIcon"), 0, ~0u);
        const ColorPickCreateRecord colors = {m_dyes.data(), COLOR_PICK_DYES, false, CR_DYE_COUNT,
                                              rows,          COLOR_PICK_NONE};
        FrameCreate(frame, 0, CHILD_COLORS, GmCtlColorPickProc, &colors, u"Colors");
        if (Slot() == CR_HEAD)
            FrameCreate(frame, CTL_BTN_CHECK, CHILD_SHOW_HELM, UiCtlBtnProc, TextEncodeId(showHelm), u"ShowHead");
        Update();
    }
};

// One picker at a time stands out: the one that the pointer was on last.
class CItemColor : public CCrPage {
public:
    void OnMouseOverChanged(FrameArg a) {
        const HFrame over = a.Ref<FrameMouseOverMsg>().frame;
        for (u32 slot = 0; over && slot < PICKERS; ++slot)
            if (over == Child(slot) || FrameContains(Child(slot), over))
                Emphasise(slot);
    }
    void OnProfession() {
        constexpr u32 barelyWearsAnything = 6;
        const bool isPlain = HasPlainHead(m_context->GetProfession());
        Emphasise(m_context->GetProfession() == barelyWearsAnything ? CR_TORSO : CR_HEAD);
        FrameApplyForm(frame, isPlain ? u"CharCreate-ItemColorGroupNoHelmColor" : u"CharCreate-ItemColorGroup");
    }
    static constexpr UiMessage<CItemColor> MESSAGES[] = {
        {FRAME_MSG_MOUSE_OVER_CHANGED, &CItemColor::OnMouseOverChanged},
        {CR_NOTICE_PROFESSION, &CItemColor::OnProfession}};

private:
    static constexpr u32 PICKERS = CR_FEET + 1;

    void Build() override {
        constexpr u32 firstLabel = 385;
        constexpr const char16_t* names[PICKERS] = {u"Head", u"Torso", u"Legs", u"Hands", u"Feet"};
        for (u32 slot = 0; slot < PICKERS; ++slot) {
            FrameAddProc(FrameCreate(frame, 0, slot, UiCtlInstance<CDyePicker>, m_context, names[slot]), UiCtlTipProc);
            CrAddLabel(frame, PICKERS + slot, firstLabel + slot, (std::u16string(names[slot]) + u"Label").c_str());
        }
        OnProfession();
    }
    void Emphasise(u32 chosen) {
        for (u32 slot = 0; slot < PICKERS; ++slot)
            UiFadeTo(Child(slot), slot == chosen ? 1 : 0.1f, 0.25f);
    }
};

}  // namespace

intptr_t CrBodyScaleProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBodyScale>(msg, a, b); }
intptr_t CrItemColorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CItemColor>(msg, a, b); }
