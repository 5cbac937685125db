#include "Engine/Graphics/FntColor.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Const/ConstTime.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/Quest/Score.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"
#include "Ui/UiSkin.h"

namespace {

enum : u32 { BOX_LARGE = 0x1, BOX_HAS_TIMER = 0x2, BOX_FRAMED = 0x4 };
constexpr u32 FONT_SCORE = 10;
constexpr f32 ICON_SIZE = 52;

bool HasIcon(u32 iconKind) { return iconKind <= 10 || iconKind == 14 || iconKind == 16 || iconKind == 17; }
bool HasText(const char16_t* text) { return text && *text; }

// A box with a caption, and below it a name or a timer next to an icon. The frame's id is the number of the box and of
// its timer. Create parameter: ScoreBoxRecord.
class CScoreBox : public CUiPage {
public:
    void OnCreate(FrameArg record) override {
        UiIgnoreMouse(frame);
        ApplyRecord(record.Ref<const ScoreBoxRecord>(), false);
    }
    void OnTimer(const FrameTimerMsg&) override {
        FrameSetTimer(frame, 0, 0.5f);
        const u32 seconds = MsCliGetTimer(FrameGetChildId(frame)) / 1000;
        if (m_seconds != seconds) {
            m_seconds = seconds;
            CtlTextSetText(Child(CHILD_TIMER), ConstTimeFormatDuration(seconds));
        }
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 4, columns = 9;
        if (!HasIcon(m_icon) || !UiIsBuilding(content, layer))
            return;
        UiMesh mesh;
        const Vec2 cell = {f32(m_icon % columns), f32(m_icon / columns)};
        mesh.AddRect(m_iconRect, UiTexels(cell * ICON_SIZE, {ICON_SIZE, ICON_SIZE}, {512, 128}));
        mesh.Draw(frame, m_materials.Tinted(SCORE_FILE_ICONS, m_team), layer);
    }

    void SetRecord(const ScoreBoxRecord& record) { ApplyRecord(record, true); }

private:
    enum : u32 { CHILD_FLASH, CHILD_TIMER = 2, CHILD_NAME, CHILD_CAPTION };

    void SetLine(u32 id, const char16_t* text, u32 font, GrColor color) {
        if (!HasText(text))
            return Close(id);
        HFrame line = Child(id) ? Child(id) : AddText(id, nullptr, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE);
        UiStyleText(line, font, color, FONT_OUTLINE);
        CtlTextSetText(line, text);
    }

    // Shows what the server has sent. If the name has changed, it flashes, unless the box is new.
    void ApplyRecord(const ScoreBoxRecord& box, bool canFlash) {
        constexpr u32 lastTeam = 7;
        SetFramed(box.flags & BOX_FRAMED);
        ShowTimer(box);
        ShowName(box, canFlash);
        SetLine(CHILD_CAPTION, box.caption, UI_FONT_HEADING, box.captionColor);
        m_icon = box.iconKind;
        m_team = box.teamIndex <= lastTeam ? box.teamIndex : 0;
        FrameInvalidate(frame);
        Rearrange();
    }
    // There is only space for one line, and the name takes priority over the timer.
    void ShowTimer(const ScoreBoxRecord& box) {
        FrameKillTimer(frame, 0);
        m_seconds = 0;
        const bool showsTimer = box.flags & BOX_HAS_TIMER && !HasText(box.name);
        SetLine(CHILD_TIMER, showsTimer ? ConstTimeFormatDuration(0) : nullptr, UI_FONT_HEADING, UI_COLOR_LABEL);
        if (showsTimer)
            OnTimer({});                          // shows the time now, and then updates it regularly
    }
    void ShowName(const ScoreBoxRecord& box, bool canFlash) {
        SetLine(CHILD_NAME, box.name, box.flags & BOX_LARGE ? FONT_SCORE : u32(UI_FONT_BODY), box.nameColor);
        const std::u16string previousName = m_name;
        m_name = box.name ? box.name : u"";
        if (canFlash && m_name != previousName && !m_name.empty())
            FlashName();
    }

    void SetFramed(bool isFramed) {
        if (isFramed && !m_border) {
            m_border = FrameAddProc(frame, UiCtlTipProc);
        } else if (!isFramed && m_border) {
            const u32 border = *m_border;
            m_border.reset();
            FramePopProc(frame, border);
        }
    }
    void FlashName() {
        const f32 radius = 2 * FrameGetFontHeight(Child(CHILD_NAME));
        Close(CHILD_FLASH);
        FrameSetPriority(FrameCreate(frame, 0, CHILD_FLASH, CompassQuestEffectProc, &radius), 1);
    }

    // Returns the lower edge of an item that is centred in a row. y goes up.
    static f32 CentreInRow(f32 rowTop, f32 rowHeight, f32 itemHeight) { return rowTop - (rowHeight + itemHeight) / 2; }

    // Places the caption at the top. Below it, the name or the timer is centred together with the icon to its right.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 captionGap = 4;
        if (placer.Place(Child(CHILD_CAPTION), UiPlacer::STACK_WIDE).height > 0)
            placer.AddGap(MARGINS_TOP, captionGap);
        const FrameRect available = placer.remaining;
        f32 iconSize = 0;
        if (HasIcon(m_icon))
            iconSize = std::clamp(available.Height(), 0.f, ICON_SIZE);      // smaller if the caption is tall
        const FrameSize maxTextSize = {std::max(available.Width() - iconSize, 0.f), available.Height()};
        const FrameSize textSize = GetText() ? FrameGetDesiredSize(GetText(), maxTextSize) : FrameSize{};
        placer.AddGap(MARGINS_TOP, std::max(textSize.height, iconSize));
        if (!placer.isMeasuring)
            PlaceTextAndIcon(available, textSize, iconSize);
    }
    HFrame GetText() const { return Child(CHILD_NAME) ? Child(CHILD_NAME) : Child(CHILD_TIMER); }
    void PlaceTextAndIcon(const FrameRect& available, FrameSize textSize, f32 iconSize) {
        const f32 rowHeight = std::max(textSize.height, iconSize);
        const f32 textLeft = (available.Width() - textSize.width - iconSize) / 2;
        const f32 textBottom = CentreInRow(available.top, rowHeight, textSize.height);
        for (HFrame child : {GetText(), Child(CHILD_FLASH)})
            if (child)
                FrameSetRect(child, {textLeft, textBottom}, textSize);
        const f32 iconLeft = textLeft + textSize.width;
        const f32 iconBottom = CentreInRow(available.top, rowHeight, iconSize);
        m_iconRect = {iconLeft, iconBottom, iconLeft + iconSize, iconBottom + iconSize};
        FrameInvalidate(frame);
    }

    std::optional<u32> m_border;                  // its index in the frame's procedures
    u32 m_seconds = 0;
    std::u16string m_name;                        // encoded string
    u32 m_icon = 0, m_team = 0;
    FrameRect m_iconRect;
    UiMaterialSet m_materials;
};

// Arranges boxes along the edge of the screen that is nearest to this frame: either boxes 0 to 2 in a row of three, or
// boxes 4 and 5 in a row of two. Box 3 is farther from the edge.
class CScoreBoxHost : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CScoreBoxHost::OnBoxAdded>(UI_MSG_SCORE_BOX_ADDED),
            On<&CScoreBoxHost::OnBoxRemoved>(UI_MSG_SCORE_BOX_REMOVED),
        };
    }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = measure.height > measure.width ? FrameSize{308, 316} : FrameSize{466, 208};
    }
    void OnLayout(const FramePlacedMsg& placed) override {
        const FramePoint middle = FrameMapPoint(frame, {placed.width / 2, placed.height / 2}, 0);
        const FrameSize screen = FrameGetScreenSize();
        const bool isTall = placed.height > placed.width;
        const bool isAtFarEdge = isTall ? middle.x > screen.width / 2 : middle.y >= screen.height / 2;
        if (m_isAtFarEdge != isAtFarEdge) {
            m_isAtFarEdge = isAtFarEdge;
            FrameInvalidateLayout(frame);
        }
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        for (u32 id = 0; id < MISSION_TIMERS; ++id) {
            if (!Child(id))
                continue;
            const FramePoint slot = GetSlotPosition(id, client);
            // If a box is shorter than its slot, it is aligned with the top of the slot.
            const f32 height = FrameGetDesiredSize(Child(id), SLOT_SIZE).height;
            FrameSetRect(Child(id), {slot.x, slot.y + SLOT_SIZE.height - height}, {SLOT_SIZE.width, height});
        }
    }

    void OnBoxAdded(const ScoreBoxMsg& event) {
        const auto [id, box] = event;
        if (id >= MISSION_TIMERS)
            return;
        FrameInvalidateLayout(frame);
        if (Child(id))
            UiCall(Child(id), &CScoreBox::SetRecord, *box);
        else
            FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, id, UiCtlInstance<CScoreBox>, box);
    }
    void OnBoxRemoved(const ScoreBoxMsg& event) { Close(event.id); }

private:
    static constexpr FrameSize SLOT_SIZE = {150, 100};
    static constexpr f32 GAP = 8;

    // Returns the lower left corner of the space for a box.
    FramePoint GetSlotPosition(u32 id, const FrameClientSizeMsg& client) const {
        // In slots: the distance along the screen's edge from its middle, and the distance inwards from the edge
        constexpr struct { f32 along, inwards; } positions[MISSION_TIMERS] = {
            {0, 0}, {-1, 0}, {1, 0}, {0, 1}, {-0.5f, 0}, {0.5f, 0},
        };
        const auto [along, inwards] = positions[id];
        const bool isAtSide = client.height > client.width;         // the edge is the left or the right one
        if (isAtSide)
            return {PlaceInwards(client.width, SLOT_SIZE.width, inwards),
                    PlaceAlong(client.height, SLOT_SIZE.height, along)};
        return {PlaceAlong(client.width, SLOT_SIZE.width, along),
                PlaceInwards(client.height, SLOT_SIZE.height, inwards)};
    }
    static f32 PlaceAlong(f32 edgeLength, f32 slotLength, f32 slots) {
        return (edgeLength - slotLength) / 2 + slots * (slotLength + GAP);
    }
    f32 PlaceInwards(f32 depth, f32 slotDepth, f32 slots) const {
        const f32 distance = slots * (slotDepth + GAP);             // from the edge
        return m_isAtFarEdge ? depth - slotDepth - distance : distance;
    }

    bool m_isAtFarEdge = false;                   // the right or the top edge
};

}  // namespace

intptr_t ScoreBoxHostProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CScoreBoxHost>(msg, a, b);
}
