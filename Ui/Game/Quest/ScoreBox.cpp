#include "Engine/Graphics/FntColor.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Const/ConstTime.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/Quest/Score.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"
#include "Ui/UiSkin.h"

namespace {

constexpr u32 BOX_SET = FRAME_MSG_USER;           // a: ScoreBoxRecord
enum : u32 { BOX_LARGE = 0x1, BOX_HAS_TIMER = 0x2, BOX_FRAMED = 0x4 };
constexpr u32 FONT_SCORE = 10;
constexpr f32 ICON = 52;

bool HasIcon(u32 kind) { return kind <= 10 || kind == 14 || kind == 16 || kind == 17; }
bool HasText(const char16_t* text) { return text && *text; }

// Its child id is the number of its timer. Create parameter: ScoreBoxRecord.
class CScoreBox : public CUiPage {
public:
    void OnCreate(FrameArg record) override {
        UiIgnoreMouse(frame);
        Apply(record.Ref<const ScoreBoxRecord>(), false);
    }
    void OnTimer(const FrameTimerMsg&) override {
        FrameSetTimer(frame, 0, 0.5f);
        const u32 seconds = MsCliGetTimer(FrameGetChildId(frame)) / 1000;
        if (std::exchange(m_seconds, seconds) != seconds)
            CtlTextSetText(Child(CHILD_TIMER), ConstTimeFormatDuration(seconds));
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 4, columns = 9;
        if (!HasIcon(m_icon) || !UiIsBuilding(content, layer))
            return;
        UiMesh mesh;
        mesh.AddRect(m_iconAt,
                     UiTexels(Vec2{f32(m_icon % columns), f32(m_icon / columns)} * ICON, {ICON, ICON}, {512, 128}));
        mesh.Draw(frame, m_materials.Tinted(SCORE_FILE_ICONS, m_team), layer);
    }

    void Set(FrameArg a) { Apply(a.Ref<const ScoreBoxRecord>(), true); }
    static constexpr UiMessage<CScoreBox> MESSAGES[] = {{BOX_SET, &CScoreBox::Set}};

private:
    enum : u32 { CHILD_FLASH, CHILD_TIMER = 2, CHILD_NAME, CHILD_CAPTION };

    void SetLine(u32 id, const char16_t* text, u32 font, GrColor color) {
        if (!HasText(text))
            return Close(id);
        HFrame line = Child(id) ? Child(id) : AddText(id, nullptr, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE | SIZES);
        UiStyleText(line, font, color, FONT_OUTLINE);
        CtlTextSetText(line, text);
    }

    void Apply(const ScoreBoxRecord& box, bool mayFlash) {
        if (box.flags & BOX_FRAMED && !m_border)
            m_border = FrameAddProc(frame, UiCtlTipProc);
        else if (!(box.flags & BOX_FRAMED) && m_border)
            FramePopProc(frame, *std::exchange(m_border, std::nullopt));

        FrameKillTimer(frame, 0);
        m_seconds = 0;
        const bool showsTimer = box.flags & BOX_HAS_TIMER && !HasText(box.name);      // there is room for one line
        SetLine(CHILD_TIMER, showsTimer ? ConstTimeFormatDuration(0) : nullptr, UI_FONT_HEADING, UI_COLOR_LABEL);
        if (showsTimer)
            OnTimer({});

        SetLine(CHILD_NAME, box.name, box.flags & BOX_LARGE ? FONT_SCORE : u32(UI_FONT_BODY), box.nameColor);
        const std::u16string name = box.name ? box.name : u"";
        if (std::exchange(m_name, name) != name && mayFlash && !name.empty()) {
            const f32 radius = 2 * FrameGetFontHeight(Child(CHILD_NAME));
            Close(CHILD_FLASH);
            FrameSetPriority(FrameCreate(frame, 0, CHILD_FLASH, CompassQuestEffectProc, &radius), 1);
        }
        SetLine(CHILD_CAPTION, box.caption, UI_FONT_HEADING, box.captionColor);
        m_icon = box.iconKind;
        m_team = box.teamIndex <= 7 ? box.teamIndex : 0;
        FrameInvalidate(frame);
        Rearrange();
    }

    // The caption above; below it the line in the middle, and the icon behind the line.
    void Arrange(UiPlacer& placer) override {
        if (placer.Place(Child(CHILD_CAPTION), UiPlacer::STACK_WIDE).height > 0)
            placer.AddGap(MARGINS_TOP, 4);
        const FrameRect room = placer.remaining;
        const f32 icon = HasIcon(m_icon) ? std::clamp(room.Height(), 0.f, ICON) : 0;     // less below a long caption
        HFrame line = Child(Child(CHILD_NAME) ? CHILD_NAME : CHILD_TIMER);
        const FrameSize text = line ? FrameGetDesiredSize(line, {std::max(room.Width() - icon, 0.f), room.Height()})
                                    : FrameSize{};
        const f32 height = std::max(text.height, icon);
        placer.AddGap(MARGINS_TOP, height);
        if (placer.isMeasuring)
            return;
        const FramePoint at = {(room.Width() - text.width - icon) / 2, room.top - (height + text.height) / 2};
        for (HFrame child : {line, Child(CHILD_FLASH)})
            if (child)
                FrameSetRect(child, at, text);
        const FramePoint corner = {at.x + text.width, room.top - (height + icon) / 2};
        m_iconAt = {corner.x, corner.y, corner.x + icon, corner.y + icon};
        FrameInvalidate(frame);
    }

    std::optional<u32> m_border;                  // its place in the frame's procedures
    u32 m_seconds = 0;
    std::u16string m_name;                        // coded
    u32 m_icon = 0, m_team = 0;
    FrameRect m_iconAt;
    UiMaterialSet m_materials;
};
intptr_t ScoreBoxProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CScoreBox>(msg, a, b); }

// A row of three or of two along the nearest edge of the screen, and one box further inside.
class CScoreBoxHost : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = measure.height > measure.width ? FrameSize{308, 316} : FrameSize{466, 208};
    }
    void OnLayout(const FramePlacedMsg& placed) override {
        const FramePoint middle = FrameMapPoint(frame, {placed.width / 2, placed.height / 2}, 0);
        const FrameSize screen = FrameGetScreenSize();
        const bool isFar = placed.height > placed.width ? middle.x > screen.width / 2 : middle.y >= screen.height / 2;
        if (std::exchange(m_isAtFarEdge, isFar) != isFar)
            FrameInvalidateLayout(frame);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr FrameSize slot = {150, 100};
        constexpr f32 gap = 8;
        // Along the edge, and inwards
        constexpr Vec2 slots[MISSION_TIMERS] = {{0, 0}, {-1, 0}, {1, 0}, {0, 1}, {-0.5f, 0}, {0.5f, 0}};
        const bool isTall = client.height > client.width;
        auto turned = [&](f32 x, f32 y) { return isTall ? Vec2{y, x} : Vec2{x, y}; };
        const Vec2 room = turned(client.width, client.height), extent = turned(slot.width, slot.height);
        for (u32 id = 0; id < MISSION_TIMERS; ++id) {
            if (!Child(id))
                continue;
            const Vec2 step = slots[id] * (extent + Vec2{gap, gap});
            const Vec2 at = turned((room.x - extent.x) / 2 + step.x,
                                   m_isAtFarEdge ? room.y - extent.y - step.y : step.y);
            const f32 height = FrameGetDesiredSize(Child(id), slot).height;
            FrameSetRect(Child(id), {at.x, at.y + slot.height - height}, {slot.width, height});
        }
    }

    intptr_t OnAdded(FrameArg a, FrameArg) {
        const auto [id, box] = a.Ref<const ScoreBoxMsg>();
        if (id >= MISSION_TIMERS)
            return 0;
        FrameInvalidateLayout(frame);
        return Child(id) ? Send(id, BOX_SET, box) : FrameCreate(frame, FRAME_STYLE_SIZE_PARENT, id, ScoreBoxProc, box);
    }
    void OnRemoved(FrameArg a) { Close(a.Ref<const ScoreBoxMsg>().id); }
    static constexpr UiMessage<CScoreBoxHost> MESSAGES[] = {{UI_MSG_SCORE_BOX_ADDED, &CScoreBoxHost::OnAdded},
                                                            {UI_MSG_SCORE_BOX_REMOVED, &CScoreBoxHost::OnRemoved}};

private:
    bool m_isAtFarEdge = false;                   // the right or the upper one
};

}  // namespace

intptr_t ScoreBoxHostProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CScoreBoxHost>(msg, a, b);
}
