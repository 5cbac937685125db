/*
 * Lets the player design a cape for the guild, preview it on a doll and buy it. CDesigner owns the
 * design, and the pickers for colour, pattern and emblem hold pointers to it and write their
 * changes straight into it. After a change a picker notifies CDesigner, which updates the doll and
 * the accept button. In the other direction, CDesigner calls ShowDesign on pickers when it has
 * loaded or randomized the design itself. The pickers must not outlive CDesigner, since their
 * pointers lead into it.
 */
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
#include "Ui/Game/Guild/GuildPages.h"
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

// Colours and shades are both numbered from 0 to 15. The palette has one entry for each colour,
// and the shade slider ends at 15.
constexpr u32 COLOR_COUNT = 16, SHADE_COUNT = 16;

// The base of controls that change a part of the tabard's design. Create parameter: the design, which belongs to the
// parent.
class CPicker : public CUiPage {
public:
    enum : u32 { NOTIFY_CHANGED = FRAME_NOTIFY_USER };

    // The default does nothing, which suits a picker such as CPatternPicker that displays no value
    // of the design.
    virtual void ShowDesign() {}                    // called when the parent has changed the design

protected:
    // Protected, so that outside code can't delete a picker through a pointer to this base.
    ~CPicker() = default;
    void NotifyChanged() const { FrameNotifyParent(frame, NOTIFY_CHANGED); }

    // Not owned. It is null until the derived class sets it in OnCreate, and the controls'
    // handlers use it without a test.
    GuildTabard* m_design = nullptr;
};

HFrame AddIconButton(HFrame parent, u32 id, u32 icon, const char16_t* name) {
    const HFrame button = FrameCreate(parent, CTL_BTN_BACKGROUND, id, UiCtlBtnProc, {}, name);
    FrameAddProc(button, VnElementIconProc, icon);
    // This is the default for icon buttons. AddDoll overrides it for the zoom button.
    FrameSetDoubleClicks(button, FRAME_DOUBLE_CLICKS_ACCEPT);
    return button;
}

constexpr f32 TILE_SIZE = 64;

// A tile that shows one emblem. Create parameter: the emblem's index.
class CTile : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTile::SetSelected<true>>(CTL_ITEM_SELECTED), On<&CTile::SetSelected<false>>(CTL_ITEM_DESELECTED),
        };
    }

    // Looks up only the file. The texture is loaded when the emblem layer is first built, so an
    // emblem that is never drawn costs no texture.
    void OnCreate(FrameArg param) override { m_file = ConstGuildGetEmblem(param.U32()); }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {TILE_SIZE, TILE_SIZE}; }
    // The tile reports the press but doesn't mark itself. Its selection changes only through the
    // two messages of the list.
    void OnMouseDown(const FrameMouseMsg& press) override { FrameClickNotify(frame, press); }
    // The two messages need two handlers without arguments, so the new state is a template
    // argument.
    template <bool IsSelected>
    void SetSelected() {
        m_isSelected = IsSelected;
        // The highlight is drawn only while content is being built, so the change needs a rebuild
        // to become visible.
        FrameInvalidate(frame);
    }

    // Draws only the layers that are being built. The pictures in the sheet and the layers are
    // numbered separately: the border is picture 0 but layer 6, and the background is picture 2
    // but layer 3.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr UiSheet sheet = {VN_FILE_EMBLEM_TILE, {256, 64}, {64, 64}};
        enum : u32 { BORDER, HIGHLIGHT, BACKGROUND };
        enum : u32 { BACKGROUND_LAYER = 3, EMBLEM_LAYER, HIGHLIGHT_LAYER, BORDER_LAYER };
        if (UiIsBuilding(content, BACKGROUND_LAYER))
            sheet.Draw(frame, content.client, BACKGROUND, BACKGROUND_LAYER);
        // A file id of 0 means that there is no emblem. The tile then shows only its frame and
        // background.
        if (UiIsBuilding(content, EMBLEM_LAYER) && m_file)
            UiTabardDrawUpright(frame, content.client, GetEmblemMaterial(), EMBLEM_LAYER);
        if (UiIsBuilding(content, HIGHLIGHT_LAYER) && m_isSelected)
            sheet.Draw(frame, content.client, HIGHLIGHT, HIGHLIGHT_LAYER);
        if (UiIsBuilding(content, BORDER_LAYER))
            sheet.Draw(frame, content.client, BORDER, BORDER_LAYER);
    }

private:
    HGrMaterial GetEmblemMaterial() {
        constexpr u32 ownCopy = 0x50;               // texture flags, as GrTextureAdjust changes the texture
        // Load and adjust once, then reuse the material. The adjustment has to come before the
        // material is made. The texture handle ends with this block, and only the material is
        // kept.
        if (!m_emblem) {
            const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(m_file), ownCopy));
            const ColorTransform white = ConstColorTabardTransform({COLOR_COUNT - 1, SHADE_COUNT - 1});
            GrTextureAdjust(texture.get(), white.brightness, white.contrast, white.hue, white.saturation,
                            white.lightness);
            m_emblem = UiMaterialFromTexture(texture.get());
        }
        return m_emblem.get();
    }

    u32  m_file = 0;
    bool m_isSelected = false;
    UiMaterial m_emblem;
};

// Rounds up, so that an odd number still fits into two rows: 7 emblems give 4 per row, which
// leaves 3 for the second.
u32 GetTilesPerRow() { return (ConstGuildGetEmblemCount() + 1) / 2; }

// Arranges the emblems in two rows.
void PlaceTiles(HFrame list, FrameSize size) {
    CtlForEachChild(list, [&](HFrame tile) {
        // The child id is the emblem's index, because CEmblemPicker adds the items that way.
        const u32 emblem = FrameGetChildId(tile);
        const f32 left = f32(emblem % GetTilesPerRow()) * TILE_SIZE;
        // Vertical positions grow upwards, so the first row hangs from the upper edge. With 4
        // tiles per row and a height of 128, emblem 5 is in column 1 of row 1: left is 64, top is
        // 128 - 64 = 64, and the tile reaches from 0 to 64 vertically.
        const f32 top = size.height - f32(emblem / GetTilesPerRow()) * TILE_SIZE;
        FrameRect rect = {left, top - TILE_SIZE, left + TILE_SIZE, top};
        MarginsPlaceFrame(tile, MARGINS_LEFT | MARGINS_TOP, rect, nullptr);
    });
}
// Independent of the size offered: 7 emblems need 4 * 64 = 256 by 128. What doesn't fit into the
// view is reached by scrolling horizontally.
FrameSize MeasureTiles(HFrame, FrameSize) { return {f32(GetTilesPerRow()) * TILE_SIZE, 2 * TILE_SIZE}; }

class CEmblemPicker : public CPicker {
public:
    void OnCreate(FrameArg param) override {
        m_design = &param.Ref<GuildTabard>();
        const CtlContent content = {0, CtlFrameListSelectProc};
        FrameCreate(frame, CTL_VIEW_HORIZONTAL, VIEW, UiViewProc, &content, u"Emblems");
        Send(VIEW, CTL_FRAME_LIST_SET_LAYOUT, CtlFromFunction(PlaceTiles));
        Send(VIEW, CTL_FRAME_LIST_SET_MEASURE, CtlFromFunction(MeasureTiles));
        // The index serves as item id and as create parameter. PlaceTiles, the selection and the
        // notification all treat the item id as the emblem.
        for (u32 emblem = 0; emblem < ConstGuildGetEmblemCount(); ++emblem)
            CtlFrameListAddItem(GetList(VIEW), 0, emblem, UiCtlInstance<CTile>, emblem);
        FrameApplyForm(frame, u"VnGuildTabardEmblem");
    }

    void ShowDesign() override {
        // A symbol beyond the known emblems leaves the selection as it is.
        if (m_design->symbol < ConstGuildGetEmblemCount())
            CtlFrameListSelectItem(GetList(VIEW), m_design->symbol);
        // BuildDesigner calls this right after creating the picker, before a layout can be relied
        // on, so scrolling is left to the timer.
        FrameSetTimer(frame, 0, LAYOUT_CHECK_SECONDS);
    }

    // Scrolls to the selected emblem. The view has no scroll range until it has been laid out, so wait for that.
    void OnTimer(const FrameTimerMsg&) override {
        if (CtlViewGetHorzScroll(Child(VIEW)).maximum)
            GmScrollToSelected(Child(VIEW), m_design->symbol);
        else
            FrameSetTimer(frame, 0, LAYOUT_CHECK_SECONDS);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // Selecting an item in ShowDesign can come back as a notification with the symbol that the
        // design already has. Ignoring it keeps a refresh from being reported as a change by the
        // player.
        if (notify.code != CTL_FRAME_LIST_NOTIFY_SELECTED || notify.a.U32() == m_design->symbol)
            return;
        // The design must be updated before the notification, because CDesigner reads it while
        // handling that.
        m_design->symbol = notify.a.U32();
        NotifyChanged();
    }

private:
    enum : u32 { VIEW };
    static constexpr f32 LAYOUT_CHECK_SECONDS = 0.1f;
};

// Steps through the cuts of the cloth, and through the patterns of each cut. The design stores the cut as `background`.
// The functions of ConstGuild.h call a cut a pattern, and a pattern a tabard file.
class CPatternPicker : public CPicker {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 textPattern = 1028;
        m_design = &param.Ref<GuildTabard>();
        AddLine(LABEL, TextEncodeId(textPattern), CTL_TEXT_CENTRE, u"TxtPattern");
        AddIconButton(frame, PREVIOUS_CUT, VN_ICON_FAR_BACK, u"BtnLeftLarge");
        AddIconButton(frame, PREVIOUS, VN_ICON_BACK, u"BtnLeft");
        AddIconButton(frame, NEXT, VN_ICON_ON, u"BtnRight");
        AddIconButton(frame, NEXT_CUT, VN_ICON_FAR_ON, u"BtnRightLarge");
        FrameApplyForm(frame, u"VnGuldTabardPattern");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LABEL || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        // All patterns of all cuts are numbered in one sequence. After the last one comes the first.
        const u32 patternsPerCut = ConstGuildGetTabardFileCount();
        const u32 cutCount = ConstGuildGetPatternCount();
        const u32 total = patternsPerCut * cutCount;
        // With 4 patterns per cut and 3 cuts, for example, cut 1 with pattern 2 is number 1 * 4 +
        // 2 = 6 of 12.
        const u32 current = m_design->background * patternsPerCut + m_design->pattern;
        u32 next = current;
        switch (notify.childId) {
        // A step back is written as a large step forwards, so that the number doesn't fall below 0.
        case PREVIOUS_CUT: next += total - patternsPerCut; break;
        case PREVIOUS: next += total - 1; break;
        case NEXT: next += 1; break;
        case NEXT_CUT: next += patternsPerCut; break;
        }
        // Wraps at both ends. In the example with 12 numbers, a step back from 0 gives 11, which
        // is cut 2 with pattern 3. A cut back from 1 gives 1 + 8 = 9, which is cut 2 with pattern
        // 1, so changing the cut keeps the pattern. Both counts must be at least 1, as they are
        // used as divisors.
        next %= total;
        m_design->background = next / patternsPerCut;
        m_design->pattern = next % patternsPerCut;
        NotifyChanged();
    }

private:
    enum : u32 { PREVIOUS_CUT, PREVIOUS, NEXT, NEXT_CUT, LABEL };
};

class CColorPicker : public CPicker {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_EMBLEM = 1029, TEXT_BACKGROUND = 1030, TEXT_PATTERN = 1031 };
        m_design = &param.Ref<GuildTabard>();
        // The button that starts checked must agree with the initial value of m_selectedPart.
        Add(EMBLEM, UiCtlBtnProc, CTL_BTN_RADIO | CTL_BTN_CHECKED, TextEncodeId(TEXT_EMBLEM), u"BtnEmblem");
        Add(BACKGROUND, UiCtlBtnProc, CTL_BTN_RADIO, TextEncodeId(TEXT_BACKGROUND), u"BtnBackground");
        Add(PATTERN, UiCtlBtnProc, CTL_BTN_RADIO, TextEncodeId(TEXT_PATTERN), u"BtnPattern");
        // No entry is selected at first. CDesigner calls ShowDesign after creating the pickers,
        // and that marks the current colour.
        const auto colors = GetPalette();
        const ColorPickCreateRecord palette = {
            .colors = colors.data(),
            .mode = COLOR_PICK_CAPE,
            .isFirstBlank = false,
            .count = COLOR_COUNT,
            .rows = 4,
            .selected = COLOR_PICK_NONE,
        };
        Add(PALETTE, GmCtlColorPickProc, 0, &palette, u"ColorPick");
        // The slider's position is the shade itself, without conversion.
        const CtlRange range = {0, SHADE_COUNT - 1};
        const HFrame shadeSlider = Add(SHADE, UiSliderProc, 0, {}, u"Brightness");
        FrameSendMessage(shadeSlider, CTL_SLIDER_SET_RANGE, &range);
        FrameApplyForm(frame, u"VnGuildTabardColor");
    }

    // The player selects a part of the design, and then its colour and shade.
    void OnChildNotify(const FrameNotify& notify) override {
        const bool isPart = notify.childId == BACKGROUND || notify.childId == EMBLEM || notify.childId == PATTERN;
        // Both codes count, so the design follows the slider during a movement as well as at its
        // end.
        const bool isSliderMoved = notify.code == CTL_SLIDER_NOTIFY_MOVE || notify.code == CTL_SLIDER_NOTIFY_DONE;
        if (isPart && notify.code == CTL_BTN_NOTIFY_CLICK) {
            // Choosing a part doesn't alter the design, so the parent isn't notified. Only the
            // slider and the palette move to the values of the new part.
            m_selectedPart = notify.childId;
            ShowDesign();
        } else if (notify.Is(PALETTE, COLOR_PICK_NOTIFY_CHOSEN)) {
            // A new colour keeps the shade, and a new shade below keeps the colour, because the
            // design stores the two packed together.
            SetCurrentColor({notify.a.U32(), GetCurrentColor().shade});
        } else if (notify.childId == SHADE && isSliderMoved) {
            SetCurrentColor({GetCurrentColor().color, notify.a.U32()});
        }
    }

private:
    enum : u32 { BACKGROUND, EMBLEM, PATTERN, SHADE, PALETTE };

    // The colour in the design that the player is changing.
    u32& CurrentPackedColor() const {
        // m_selectedPart holds the id of one of the three radio buttons. The result is a reference
        // so that SetCurrentColor can write through it.
        switch (m_selectedPart) {
        case BACKGROUND: return m_design->backgroundColor;
        case EMBLEM: return m_design->symbolColor;
        default: return m_design->patternColor;
        }
    }
    TabardColor GetCurrentColor() const { return ConstColorUnpackTabard(CurrentPackedColor()); }
    void SetCurrentColor(const TabardColor& color) {
        const u32 packed = ConstColorPackTabard(color);
        // Ends the chain when ShowDesign moves the slider and the slider reports the shade that
        // the design already has.
        if (packed == CurrentPackedColor())
            return;
        CurrentPackedColor() = packed;
        // The swatches depend on the shade, so a moved slider changes all of them.
        UpdatePalette();
        NotifyChanged();
    }

    // Returns the 16 colours in the shade of the selected part. The position in the array is the
    // colour's number, which the palette reports back when the player chooses one.
    std::array<u32, COLOR_COUNT> GetPalette() const {
        std::array<u32, COLOR_COUNT> colors;
        for (u32 color = 0; color < COLOR_COUNT; ++color)
            colors[color] = ConstColorPackTabard({color, GetCurrentColor().shade});
        return colors;
    }
    void UpdatePalette() const {
        // Kept in a variable because the record holds only a pointer to the colours, which must
        // stay valid until Send returns.
        const auto colors = GetPalette();
        const ColorPickSetRecord palette = {colors.data(), GetCurrentColor().color};
        Send(PALETTE, COLOR_PICK_SET_COLORS, &palette);
    }
    void ShowDesign() override {
        Send(SHADE, CTL_SLIDER_SET_POS, GetCurrentColor().shade);
        UpdatePalette();
    }

    u32 m_selectedPart = EMBLEM;
};

class CDesigner : public CVnPage {
public:
    // Joining or leaving a guild replaces all controls and discards a design in progress. Rank and
    // gold only affect whether the design can be bought.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDesigner::Build>(UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT),
            On<&CDesigner::UpdateAcceptButton>(UI_MSG_GUILD_RANK_CHANGED, UI_MSG_GOLD_CHANGED), CVnPage::Messages(),
        };
    }

    void OnCreate(FrameArg param) override {
        // Build shows the price and checks it against the player's gold, so it has to be known
        // first.
        m_price = param.Ref<const VendorOffer>().price;
        m_request.Listen(frame, VENDOR_GUILD_CAPE, NOTICE, 0);
        Build();
    }

    void OnOrderDone() override { FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT); }
    void OnAnswered() override { UpdateAcceptButton(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        switch (notify.childId) {
        case COLOR: case EMBLEM: case PATTERN: return UpdateDoll();     // a picker has changed the design
        case ZOOM: return SetZoom(!m_isZoomed);
        case RANDOM: return RandomizeDesign();
        case CANCEL: return void(FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT));
        case ACCEPT: return BuyCape();
        }
    }

private:
    enum : u32 { HELP, DOLL, COLOR, EMBLEM, PATTERN, ZOOM, ACCEPT, RANDOM, CANCEL, PRICE, NOTICE };
    // Pickers report changes with the code of a click, and OnChildNotify relies on that.
    static_assert(u32(CPicker::NOTIFY_CHANGED) == CTL_BTN_NOTIFY_CLICK);

    // Creates the controls for the design or, for a player without a guild, only text.
    void Build() {
        constexpr u32 textNoGuild = 1037;
        // Removes the old pickers together with their pointers to m_design, before new controls
        // are created under the same ids.
        FrameDestroyChildren(frame);
        AddButton(CANCEL, VENDOR_TEXT_EXIT, 0, u"BtnCancel");
        if (GuCliGetOwnGuildIndex())
            return BuildDesigner();
        AddText(HELP, TextEncodeId(textNoGuild), CTL_TEXT_BOTTOM, u"TxtHelp");
        FrameApplyForm(frame, u"VnGuildTabard-Empty");
    }

    // The player begins with the guild's design or, if it has none, with a random one.
    void BuildDesigner() {
        const GuildTabard* current = GuCliGetGuildTabard(GUILD_OWN);
        m_design = current ? *current : GuildTabard();
        AddDoll();
        FrameCreate(frame, 0, COLOR, UiCtlInstance<CColorPicker>, &m_design, u"ColorPicker");
        FrameCreate(frame, 0, PATTERN, UiCtlInstance<CPatternPicker>, &m_design, u"PatternPicker");
        FrameCreate(frame, 0, EMBLEM, UiCtlInstance<CEmblemPicker>, &m_design, u"EmblemPicker");
        AddPriceAndButtons();
        // Both branches end in RefreshAll, which sends to the doll, the pickers and the accept
        // button. All of these must have been created by now.
        if (current)
            RefreshAll();
        else
            RandomizeDesign();
        FrameApplyForm(frame, u"VnGuildTabard-Full");
    }

    void AddDoll() {
        constexpr u32 textHelp = 1027;
        UiStyleText(AddText(HELP, TextEncodeId(textHelp), CTL_TEXT_BOTTOM, u"TxtHelp"), UI_FONT_HEADING);
        const HFrame doll = FrameCreate(frame, 0, DOLL, GmAgentDollProc, {}, u"Doll");
        FrameSetPriority(doll, -1);                 // behind the other controls
        Send(DOLL, GM_AGENT_DOLL_SET_AGENT, CharCliGetOwnAgentId());
        // Needs the doll to exist. It also resets m_isZoomed, so a rebuilt page starts with the
        // same view as a new one.
        SetZoom(false);
        const HFrame zoomButton = AddIconButton(frame, ZOOM, VN_ICON_ZOOM, u"BtnZoom");
        // Each click toggles the zoom, so two clicks counted in quick succession would cancel each
        // other out.
        FrameSetDoubleClicks(zoomButton, FRAME_DOUBLE_CLICKS_IGNORE);
    }

    void AddPriceAndButtons() {
        enum : u32 { TEXT_RANDOM = 34, TEXT_ACCEPT = 35 };
        const HFrame price = FrameCreate(frame, GOLD_PRICE, PRICE, GmGoldProc, {}, u"Gold");
        FrameSendMessage(price, GOLD_SET, m_price);
        AddButton(ACCEPT, TEXT_ACCEPT, 0, u"BtnAccept");
        const HFrame randomButton = AddButton(RANDOM, TEXT_RANDOM, 0, u"BtnRandom");
        FrameSetDoubleClicks(randomButton, FRAME_DOUBLE_CLICKS_ACCEPT);
    }

    // std::bit_cast passes on the bytes of the design unchanged. It compiles only if both types
    // have the same size, so a member added to just one of them is noticed if it changes the size.
    void BuyCape() {
        // CharCliSendRequest62 buys the tabard.
        m_request.Sent(CharCliSendRequest62(m_price, std::bit_cast<CapeDesign>(m_design)));
        UpdateAcceptButton();
    }

    // Zoomed stands for the view of the body, and the normal state shows the bust from the front.
    void SetZoom(bool isZoomed) {
        m_isZoomed = isZoomed;
        const DollFocus focus = {isZoomed ? DOLL_VIEW_BODY : DOLL_VIEW_BUST_FRONT, false};
        Send(DOLL, GM_AGENT_DOLL_SET_POSE, &focus);
    }

    void RandomizeDesign() {
        for (u32* color : {&m_design.backgroundColor, &m_design.symbolColor, &m_design.patternColor})
            *color = ConstColorPackTabard({RandomU32() % COLOR_COUNT, RandomU32() % SHADE_COUNT});
        const u32 emblemCount = ConstGuildGetEmblemCount();
        u32 emblem = RandomU32() % emblemCount;
        // If 9 of 10 emblems is current and drawn again, the result is (9 + 1) % 10 = 0. With a
        // single emblem it stays 0.
        if (emblem == m_design.symbol)
            emblem = (emblem + 1) % emblemCount;    // always another one
        m_design.symbol = emblem;
        m_design.background = RandomU32() % ConstGuildGetPatternCount();
        m_design.pattern = RandomU32() % ConstGuildGetTabardFileCount();
        RefreshAll();
    }

    void RefreshAll() const {
        // PATTERN is left out because its picker has no display that depends on the design.
        for (u32 picker : {COLOR, EMBLEM})
            UiCall(Child(picker), &CPicker::ShowDesign);
        UpdateDoll();
    }
    // Also runs after each report from a picker. The button is included because any edit can make
    // the design equal to the guild's current one or different from it.
    void UpdateDoll() const {
        Send(DOLL, GM_AGENT_DOLL_SET_CAPE, &m_design);
        UpdateAcceptButton();
    }

    // Only the leader of a guild can buy a tabard, and only if its design differs from the guild's current one.
    void UpdateAcceptButton() const {
        const GuildTabard* current = GuCliGetGuildTabard(GUILD_OWN);
        // Compares all bytes, so undoing every edit by hand disables the button again. Without a
        // current tabard, any design counts as new.
        const bool isNew = !current || std::memcmp(current, &m_design, sizeof m_design) != 0;
        const bool isAllowed = GuCliGetOwnRank() >= GUILD_RANK_LEADER;
        const bool canPay = ItCliGetGoldCharacter() >= m_price;
        Enable(ACCEPT, isNew && isAllowed && canPay && !m_request.IsPending());
    }

    u32 m_price = 0;
    // The pickers hold its address. Build therefore assigns a new value to it and never replaces
    // the object.
    GuildTabard m_design = {};
    bool m_isZoomed = false;
};

}  // namespace

intptr_t VnGuildTabardProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDesigner>(msg, a, b); }
