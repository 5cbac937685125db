#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GuCli.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstGuild.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Item/GmCtlColorPick.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Game/Vendor/VnHeroDetail.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"

#include <bit>
#include <cstring>

namespace {

constexpr u32 COLORS = 16, SHADES = 16;

// Changes a part of its owner's design, which is its create parameter.
class CPicker : public CUiPage {
public:
    enum : u32 { REFRESH = FRAME_MSG_USER };        // the owner has changed the design
    enum : u32 { NOTIFY_CHANGED = FRAME_NOTIFY_USER };

protected:
    ~CPicker() = default;
    void Changed() const { FrameNotifyParent(frame, NOTIFY_CHANGED); }

    GuildTabard* m_design = nullptr;
};

HFrame AddIconButton(HFrame parent, u32 id, u32 icon, const char16_t* name) {
    const HFrame button = FrameCreate(parent, CTL_BTN_BACKGROUND, id, UiCtlBtnProc, {}, name);
    FrameAddProc(button, VnElementIconProc, icon);
    FrameSetDoubleClicks(button, FRAME_DOUBLE_CLICKS_ACCEPT);
    return button;
}

// Emblems

constexpr f32 TILE = 64;

// Create parameter: the emblem.
class CTile : public CUiPage {
public:
    void OnCreate(FrameArg param) override { m_file = ConstGuildGetEmblem(param.U32()); }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {TILE, TILE}; }
    void OnMouseDown(const FrameMouseMsg& press) override { FrameClickNotify(frame, press); }
    template <bool IsChosen>
    void Choose() {
        m_isChosen = IsChosen;
        FrameInvalidate(frame);
    }
    static constexpr UiMessage<CTile> MESSAGES[] = {{CTL_ITEM_SELECTED, &CTile::Choose<true>},
                                                    {CTL_ITEM_DESELECTED, &CTile::Choose<false>}};

    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr UiSheet sheet = {VN_FILE_EMBLEM_TILE, {256, 64}, {64, 64}};
        enum : u32 { BORDER, LIGHT, GROUND };
        enum : u32 { GROUND_LAYER = 3, EMBLEM_LAYER, LIGHT_LAYER, BORDER_LAYER };
        if (UiIsBuilding(content, GROUND_LAYER))
            sheet.Draw(frame, content.client, GROUND, GROUND_LAYER);
        if (UiIsBuilding(content, EMBLEM_LAYER) && m_file)
            UiTabardDrawUpright(frame, content.client, Emblem(), EMBLEM_LAYER);
        if (UiIsBuilding(content, LIGHT_LAYER) && m_isChosen)
            sheet.Draw(frame, content.client, LIGHT, LIGHT_LAYER);
        if (UiIsBuilding(content, BORDER_LAYER))
            sheet.Draw(frame, content.client, BORDER, BORDER_LAYER);
    }

private:
    HGrMaterial Emblem() {
        constexpr u32 ownCopy = 0x50;
        if (!m_emblem) {
            const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(m_file), ownCopy));
            const ColorTransform white = ConstColorTabardTransform({COLORS - 1, SHADES - 1});
            GrTextureAdjust(texture.get(), white.brightness, white.contrast, white.hue, white.saturation,
                            white.lightness);
            m_emblem = UiMaterialFromTexture(texture.get());
        }
        return m_emblem.get();
    }

    u32  m_file = 0;
    bool m_isChosen = false;
    UiMaterial m_emblem;
};
intptr_t TileProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTile>(msg, a, b); }

u32 TilesInRow() { return (ConstGuildGetEmblemCount() + 1) / 2; }

void PlaceTiles(HFrame list, FrameSize size) {
    CtlForEachChild(list, [&](HFrame tile) {
        const u32 emblem = FrameGetChildId(tile);
        const f32 left = f32(emblem % TilesInRow()) * TILE, top = size.height - f32(emblem / TilesInRow()) * TILE;
        FrameRect place = {left, top - TILE, left + TILE, top};
        MarginsPlaceFrame(tile, MARGINS_LEFT | MARGINS_TOP, place, nullptr);
    });
}
FrameSize MeasureTiles(HFrame, FrameSize) { return {f32(TilesInRow()) * TILE, 2 * TILE}; }

class CEmblemPicker : public CPicker {
public:
    void OnCreate(FrameArg param) override {
        m_design = &param.Ref<GuildTabard>();
        const CtlContent content = {0, CtlFrameListSelectProc};
        FrameCreate(frame, CTL_VIEW_HORIZONTAL, VIEW, UiViewProc, &content, u"Emblems");
        Send(VIEW, CTL_FRAME_LIST_SET_LAYOUT, CtlFromFunction(PlaceTiles));
        Send(VIEW, CTL_FRAME_LIST_SET_MEASURE, CtlFromFunction(MeasureTiles));
        for (u32 emblem = 0; emblem < ConstGuildGetEmblemCount(); ++emblem)
            CtlFrameListAddItem(GetList(VIEW), 0, emblem, TileProc, emblem);
        FrameApplyForm(frame, u"VnGuildTabardEmblem");
    }

    void ShowDesign() {
        if (m_design->symbol < ConstGuildGetEmblemCount())
            CtlFrameListSelectItem(GetList(VIEW), m_design->symbol);
        FrameSetTimer(frame, 0, WAIT_SECONDS);
    }
    static constexpr UiMessage<CEmblemPicker> MESSAGES[] = {{REFRESH, &CEmblemPicker::ShowDesign}};

    // The view has no range before it has been laid out.
    void OnTimer(const FrameTimerMsg&) override {
        if (CtlViewGetHorzScroll(Child(VIEW)).maximum)
            GmScrollToSelected(Child(VIEW), m_design->symbol);
        else
            FrameSetTimer(frame, 0, WAIT_SECONDS);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED &&
            std::exchange(m_design->symbol, notify.a.U32()) != notify.a.U32())
            Changed();
    }

private:
    enum : u32 { VIEW };
    static constexpr f32 WAIT_SECONDS = 0.1f;
};
intptr_t EmblemPickerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CEmblemPicker>(msg, a, b);
}

// Steps through the cuts of the cloth, and through the patterns on each.
class CPatternPicker : public CPicker {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 label = 1028;
        m_design = &param.Ref<GuildTabard>();
        AddLine(LABEL, TextEncodeId(label), CTL_TEXT_CENTRE, u"TxtPattern");
        AddIconButton(frame, PREVIOUS_CUT, VN_ICON_FAR_BACK, u"BtnLeftLarge");
        AddIconButton(frame, PREVIOUS, VN_ICON_BACK, u"BtnLeft");
        AddIconButton(frame, NEXT, VN_ICON_ON, u"BtnRight");
        AddIconButton(frame, NEXT_CUT, VN_ICON_FAR_ON, u"BtnRightLarge");
        FrameApplyForm(frame, u"VnGuldTabardPattern");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LABEL || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        const u32 patterns = ConstGuildGetTabardFileCount(), all = patterns * ConstGuildGetPatternCount();
        const u32 steps[] = {all - patterns, all - 1, 1, patterns};
        const u32 next = (m_design->background * patterns + m_design->pattern + steps[notify.childId]) % all;
        m_design->background = next / patterns;
        m_design->pattern = next % patterns;
        Changed();
    }

private:
    enum : u32 { PREVIOUS_CUT, PREVIOUS, NEXT, NEXT_CUT, LABEL };
};
intptr_t PatternPickerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPatternPicker>(msg, a, b);
}

class CColorPicker : public CPicker {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 rows = 4;
        m_design = &param.Ref<GuildTabard>();
        Add(EMBLEM, UiCtlBtnProc, CTL_BTN_RADIO | CTL_BTN_CHECKED, TextEncodeId(1029), u"BtnEmblem");
        Add(BACKGROUND, UiCtlBtnProc, CTL_BTN_RADIO, TextEncodeId(1030), u"BtnBackground");
        Add(PATTERN, UiCtlBtnProc, CTL_BTN_RADIO, TextEncodeId(1031), u"BtnPattern");
        const auto colors = Palette();
        const ColorPickCreateRecord palette = {colors.data(), COLOR_PICK_CAPE, false, COLORS, rows, COLOR_PICK_NONE};
        Add(PALETTE, GmCtlColorPickProc, 0, &palette, u"ColorPick");
        const CtlRange range = {0, SHADES - 1};
        FrameSendMessage(Add(SHADE, UiSliderProc, 0, {}, u"Brightness"), CTL_SLIDER_SET_RANGE, &range);
        FrameApplyForm(frame, u"VnGuildTabardColor");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        TabardColor color = Current();
        if (notify.childId <= PATTERN && notify.code == CTL_BTN_NOTIFY_CLICK) {
            m_target = notify.childId;
            return Refresh();
        }
        if (notify.childId == PALETTE && notify.code == COLOR_PICK_NOTIFY_CHOSEN)
            color.color = notify.a.U32();
        else if (notify.childId == SHADE &&
                 (notify.code == CTL_SLIDER_NOTIFY_MOVE || notify.code == CTL_SLIDER_NOTIFY_DONE))
            color.shade = notify.a.U32();
        if (const u32 packed = ConstColorPackTabard(color); std::exchange(Target(), packed) != packed) {
            ShowPalette();
            Changed();
        }
    }

private:
    enum : u32 { BACKGROUND, EMBLEM, PATTERN, SHADE, PALETTE };

    u32& Target() const {
        return m_target == BACKGROUND ? m_design->backgroundColor
               : m_target == EMBLEM   ? m_design->symbolColor : m_design->patternColor;
    }
    TabardColor Current() const { return ConstColorUnpackTabard(Target()); }

    std::array<u32, COLORS> Palette() const {
        std::array<u32, COLORS> colors;
        for (u32 color = 0; color < COLORS; ++color)
            colors[color] = ConstColorPackTabard({color, Current().shade});
        return colors;
    }
    void ShowPalette() const {
        const auto colors = Palette();
        const ColorPickSetRecord palette = {colors.data(), Current().color};
        Send(PALETTE, COLOR_PICK_SET_COLORS, &palette);
    }
    void Refresh() {
        Send(SHADE, CTL_SLIDER_SET_POS, Current().shade);
        ShowPalette();
    }

    u32 m_target = EMBLEM;

public:
    static constexpr UiMessage<CColorPicker> MESSAGES[] = {{REFRESH, &CColorPicker::Refresh}};
};
intptr_t ColorPickerProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CColorPicker>(msg, a, b); }

class CDesigner : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_price = param.Ref<const VendorOffer>().price;
        m_request.Listen(frame, VENDOR_GUILD_CAPE, NOTICE, 0);
        Build();
    }

    void OnMessage(u32 event, FrameArg a, FrameArg) {
        if (event == UI_MSG_VENDOR_DONE && m_request.OnDone(a.Ref<const VendorMsg>()))
            return void(FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT));
        if (event == UI_MSG_VENDOR_RESULT)
            m_request.OnResult(a.Ref<const VendorMsg>());
        if (event == UI_MSG_GUILD_JOINED || event == UI_MSG_GUILD_LEFT)
            Build();
        UpdateAccept();
    }
    static constexpr UiMessage<CDesigner> MESSAGES[] = {
        UI_MSG_VENDOR_DONE, UI_MSG_VENDOR_RESULT, UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT, UI_MSG_GUILD_RANK_CHANGED,
        {UI_MSG_GOLD_CHANGED, &CDesigner::OnMessage},
    };

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        switch (notify.childId) {
        case COLOR: case EMBLEM: case PATTERN: return ShowDesign();
        case ZOOM: return Look(!m_isZoomed);
        case RANDOM: return DrawAtRandom();
        case CANCEL: return void(FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT));
        case ACCEPT:
            m_request.Sent(CharCliSendRequest62(m_price, std::bit_cast<CapeDesign>(m_design)));
            return UpdateAccept();
        }
    }

private:
    enum : u32 { HELP, DOLL, COLOR, EMBLEM, PATTERN, ZOOM, ACCEPT, RANDOM, CANCEL, PRICE, NOTICE };
    static_assert(u32(CPicker::NOTIFY_CHANGED) == CTL_BTN_NOTIFY_CLICK);

    void Build() {
        enum : u32 { TEXT_RANDOM = 34, TEXT_ACCEPT = 35, TEXT_HELP = 1027, TEXT_NO_GUILD = 1037 };
        FrameDestroyChildren(frame);
        AddButton(CANCEL, VENDOR_TEXT_EXIT, 0, u"BtnCancel");
        if (!GuCliGetOwnGuildIndex()) {
            AddText(HELP, TextEncodeId(TEXT_NO_GUILD), CTL_TEXT_BOTTOM, u"TxtHelp");
            return FrameApplyForm(frame, u"VnGuildTabard-Empty");
        }
        const GuildTabard* current = GuCliGetGuildTabard(0);
        m_design = current ? *current : GuildTabard();
        UiStyleText(AddText(HELP, TextEncodeId(TEXT_HELP), CTL_TEXT_BOTTOM, u"TxtHelp"), UI_FONT_HEADING);
        FrameSetPriority(FrameCreate(frame, 0, DOLL, GmAgentDollProc, {}, u"Doll"), -1);
        Send(DOLL, GM_AGENT_DOLL_SET_AGENT, CharCliGetOwnAgentId());
        Look(false);
        FrameSetDoubleClicks(AddIconButton(frame, ZOOM, VN_ICON_ZOOM, u"BtnZoom"), FRAME_DOUBLE_CLICKS_IGNORE);
        FrameCreate(frame, 0, COLOR, ColorPickerProc, &m_design, u"ColorPicker");
        FrameCreate(frame, 0, PATTERN, PatternPickerProc, &m_design, u"PatternPicker");
        FrameCreate(frame, 0, EMBLEM, EmblemPickerProc, &m_design, u"EmblemPicker");
        FrameSendMessage(FrameCreate(frame, GOLD_PRICE, PRICE, GmGoldProc, {}, u"Gold"), GOLD_SET, m_price);
        AddButton(ACCEPT, TEXT_ACCEPT, 0, u"BtnAccept");
        FrameSetDoubleClicks(AddButton(RANDOM, TEXT_RANDOM, 0, u"BtnRandom"), FRAME_DOUBLE_CLICKS_ACCEPT);
        current ? RefreshAll() : DrawAtRandom();
        FrameApplyForm(frame, u"VnGuildTabard-Full");
    }

    void Look(bool isZoomed) {
        m_isZoomed = isZoomed;
        const DollFocus focus = {isZoomed ? DOLL_VIEW_BODY : DOLL_VIEW_BUST_FRONT, false};
        Send(DOLL, GM_AGENT_DOLL_SET_POSE, &focus);
    }

    void DrawAtRandom() {
        for (u32* color : {&m_design.backgroundColor, &m_design.symbolColor, &m_design.patternColor})
            *color = ConstColorPackTabard({RandomU32() % COLORS, RandomU32() % SHADES});
        const u32 emblems = ConstGuildGetEmblemCount(), drawn = RandomU32() % emblems;
        m_design.symbol = drawn == m_design.symbol ? (drawn + 1) % emblems : drawn;
        m_design.background = RandomU32() % ConstGuildGetPatternCount();
        m_design.pattern = RandomU32() % ConstGuildGetTabardFileCount();
        RefreshAll();
    }

    void RefreshAll() const {
        for (u32 picker : {COLOR, EMBLEM})
            Send(picker, CPicker::REFRESH);
        ShowDesign();
    }
    void ShowDesign() const {
        Send(DOLL, GM_AGENT_DOLL_SET_CAPE, &m_design);
        UpdateAccept();
    }

    void UpdateAccept() const {
        const GuildTabard* current = GuCliGetGuildTabard(0);
        const bool isNew = !current || std::memcmp(current, &m_design, sizeof m_design) != 0;
        Enable(ACCEPT, isNew && !m_request.IsPending() && ItCliGetGoldCharacter() >= m_price &&
                           GuCliGetOwnRank() >= GUILD_RANK_LEADER);
    }

    u32 m_price = 0;
    GuildTabard m_design = {};
    bool m_isZoomed = false;
    VnRequest m_request;
};

}  // namespace

intptr_t VnGuildTabardProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDesigner>(msg, a, b); }
