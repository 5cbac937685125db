/*
 * Shows labels for agents: a name with an optional description, and a party label with either a
 * player's label or an icon and a member count. Both classes create child frames for their parts,
 * report a size on FRAME_MSG_MEASURE and lay the children out on FRAME_MSG_CLIENT_SIZE, so the two
 * calculations have to agree. AtName takes its content from a record, at creation and again on
 * each UI_MSG_LABEL_UPDATE, through Apply. Party labels share one icon list, which is created at
 * first need and lives until AtNameShutdown.
 */
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/AtBase.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliPlayer.h"

#include <algorithm>

namespace {

// Lets a change in a child's size reach the label, whose own size is calculated from its children.
constexpr u32 FOLLOWS_SIZE = FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_RESIZE_PARENT;
constexpr f32 GAP = 3;                                  // free space around a label
constexpr FrameSize ANY_SIZE = {1e6f, 1e6f};

HandlePtr<HFrameImageList> s_partyIcon;

// The name is at the agent's feet, with the description below it.
class AtName final : public AtAvoid {
public:
    AtName(const FrameMsg& msg, const AtNameRecord& record);
    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

private:
    static constexpr f32 MAX_WIDTH = 400, LINE_GAP = 5;
    static constexpr u32 MARK_LAYER = 3;

    void Apply(const AtNameRecord& record);
    FrameSize Measure() override;
    void Place() override;
    FrameSize GetLineSize(HFrame line) const;
    FrameSize GetTotalSize() const;
    bool IsOverName(const FrameHitTestMsg& hit) const;
    void Draw(const FrameContentMsg& content) const;

    HFrame m_name, m_description;
    bool m_hasBackground = false, m_isStrong = false, m_isInteractive = false, m_isMarked;
};

// The marked state is read once here, since UI_MSG_AGENT_STATE reports it only from the
// registration on. The lines get no mouse input of their own, which leaves the decision to the hit
// test of the label.
AtName::AtName(const FrameMsg& msg, const AtNameRecord& record)
    : AtAvoid(msg.frame, record.agent), m_name(FrameCreate(m_frame, FOLLOWS_SIZE, 0, CtlTextMlProc)),
      m_description(FrameCreate(m_frame, FOLLOWS_SIZE, 1, CtlTextMlProc)),
      m_isMarked(AgentViewGetStateFlags(m_agent) & AV_STATE_MARKED) {
    m_anchor = Anchor::Feet;
    for (HFrame line : {m_name, m_description})
        FrameSetMouseFlags(line, 0, ~0u);
    Apply(record);
    FrameRegisterMessage(m_frame, UI_MSG_AGENT_STATE);
}

// Serves both a new label and an existing one, so it has to set or reset whatever depends on the
// record, such as the visibility of the description.
void AtName::Apply(const AtNameRecord& record) {
    constexpr s32 minStrongPriority = -2;               // from here on, the background is darker
    const auto setText = [](HFrame line, const char16_t* text, GrColor color, u32 font) {
        FrameSetFont(line, font);
        // The top byte is the alpha. A name colour of 0 is replaced by opaque white below, but
        // 0x00FF0000 isn't zero and still counts as no colour.
        const bool hasColor = color >> 24;              // otherwise, the style's colour applies
        if (hasColor)
            CtlTextMlSetColor(line, color);
        CtlTextMlSetText(line, text);
    };
    ASSERT(record.name);
    setText(m_name, record.name, record.nameColor ? record.nameColor : 0xFFFFFFFF, record.nameFont);
    FrameSendMessage(m_name, CTL_TEXT_ML_SET_EFFECTS, record.nameEffects | FONT_OUTLINE);
    const bool hasDescription = record.description && *record.description;
    // A null or empty description hides its line. GetLineSize then gives zero for it, so the old
    // text that remains in the line takes no space.
    FrameShow(m_description, hasDescription);
    if (hasDescription)
        setText(m_description, record.description, record.descriptionColor, record.descriptionFont);
    FrameSetPriority(m_frame, record.priority);
    m_isStrong = record.priority >= minStrongPriority;
    m_hasBackground = record.hasBackground;
    m_isInteractive = record.isInteractive;
    FrameInvalidateLayout(m_frame);
    FrameInvalidate(m_frame);
}

// Lines wrap at MAX_WIDTH, while the height is practically unlimited.
FrameSize AtName::GetLineSize(HFrame line) const {
    return FrameIsShown(line) ? FrameGetDesiredSize(line, {MAX_WIDTH, ANY_SIZE.height}) : FrameSize{};
}

// A name of 100 by 16 with a description of 80 by 12 gives 102 by 34: 16 + 12 + 5 + 1. Without the
// description it is 102 by 17, as the line gap is dropped too.
FrameSize AtName::GetTotalSize() const {
    const FrameSize name = GetLineSize(m_name), description = GetLineSize(m_description);
    return {std::max(name.width, description.width) + 2,
            name.height + (description.height ? description.height + LINE_GAP : 0) + 1};
}

// Leaves out the description, so the space claimed for the label doesn't change when a description
// appears. FRAME_MSG_MEASURE reports the whole size instead.
FrameSize AtName::Measure() {
    const FrameSize name = GetLineSize(m_name);
    return {name.width + GAP, name.height + GAP};
}

// Distant names are more transparent, unless the player has turned that off.
void AtName::Place() {
    constexpr f32 NEAR = 1000, FAR = 3000, minAlpha = 0.55f;
    const FrameSize totalSize = GetTotalSize();
    // The frame hangs from its upper edge, GAP below the top of the box. A description therefore
    // extends it downwards and the name stays where it was.
    FrameSetRect(m_frame, FrameSnapPointToPixel({box.left, box.top - GAP - totalSize.height}), totalSize);
    // Compares squared distances, which avoids a square root but makes the fade uneven: at 2000
    // the factor is (4 - 1) / (9 - 1) = 0.375, not 0.5, and the alpha is about 0.83.
    const f32 distanceFactor = std::clamp((CameraDistanceSq() - NEAR * NEAR) / (FAR * FAR - NEAR * NEAR), 0.0f, 1.0f);
    FrameSetAlpha(m_frame, PrGetFlag(PrFlagNamesDontFade) ? 1 : 1 - (1 - minAlpha) * distanceFactor);
}

// Draws the background, if there is one. If the agent is marked, also draws the mark to the right of the text.
void AtName::Draw(const FrameContentMsg& content) const {
    const FrameRect& r = content.frame;
    // The shift binds tighter than the "&", so this tests bit 3. The mark has its own layer and
    // can be rebuilt without the background.
    if (m_isMarked && content.layers & 1 << MARK_LAYER) {
        // A square, a little higher than the text. Its left edge is over the end of the text.
        constexpr f32 overlap = 2, marginBelow = 3, marginAbove = 7;
        // Makes the width equal to the height. For a frame 17 high, the height is 17 + 3 + 7 = 27
        // and the width 2 + 17 + 8 = 27.
        constexpr f32 extraWidth = marginBelow + marginAbove - overlap;
        const FrameRect markRect = {r.right - overlap, r.bottom - marginBelow, r.right + r.Height() + extraWidth,
                                    r.top + marginAbove};
        FrameAddTextureQuad(m_frame, markRect, FileIdToName(AV_FILE_NAME_MARK), {32, 32}, {}, {32, 32},
                            GR_BLEND_BY_ALPHA, 0, MARK_LAYER);
    }
    if (!m_hasBackground || !(content.layers & 1))
        return;
    // With a description, one panel reaches beyond both lines, and m_isStrong has no effect. It
    // matters for a name alone.
    if (FrameIsShown(m_description)) {
        constexpr f32 sideMargin = 7, endMargin = 9;
        const FrameRect panelRect = {r.left - sideMargin, r.bottom - endMargin, r.right + sideMargin,
                                     r.top + endMargin};
        FrameAddNineSlice(m_frame, panelRect, FileIdToName(AV_FILE_NAME_PANEL), {32, 32}, GR_BLEND_BY_ALPHA, 0, 0);
    } else {
        AtAddBackground(m_frame, content.client, m_isStrong);
    }
}

// Returns true if the pointer is on the name or slightly beside it. The description ignores the pointer.
bool AtName::IsOverName(const FrameHitTestMsg& hit) const {
    constexpr f32 margin = 10;
    const FrameSize name = GetLineSize(m_name);
    return hit.x < name.width + margin && hit.y > hit.height - name.height - margin;
}

intptr_t AtName::OnMessage(const FrameMsg& msg, FrameArg a, FrameArg) {
    switch (msg.message) {
    case FRAME_MSG_CONTENT_BUILT: Draw(a.Ref<FrameContentMsg>()); break;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = GetTotalSize(); break;
    case FRAME_MSG_CLIENT_SIZE: {
        const FrameSize name = GetLineSize(m_name);
        // Heights count from the bottom. In a frame 34 high, a name of 16 gets y = 17 and ends at
        // 33, one unit below the top; a description of 12 lies from 1 to 13.
        FrameSetRect(m_name, {1, a.Ref<FrameClientSizeMsg>().height - name.height - 1}, name);
        FrameSetRect(m_description, {1, 1}, GetLineSize(m_description));
        break;
    }
    case FRAME_MSG_HIT_CLIENT:
        *a.Ref<FrameHitTestMsg>().result = m_isInteractive && IsOverName(a.Ref<FrameHitTestMsg>());
        break;
    case UI_MSG_LABEL_UPDATE: Apply(UI_MSG_LABEL_UPDATE.Read(a)); break;
    case UI_MSG_AGENT_STATE:
        // The message goes to every label registered for it, so the ones for other agents have to
        // be ignored.
        if (const auto& state = UI_MSG_AGENT_STATE.Read(a); state.agent == m_agent) {
            m_isMarked = state.flags & AV_STATE_MARKED;
            FrameInvalidate(m_frame);
        }
        break;
    default:
        // A label that isn't interactive also reports no hit above; both checks use the same flag,
        // which an update can change.
        if (m_isInteractive)
            OnMouseMessage(msg, a);
    }
    return 0;
}

class AtParty final : public AtAvoid {
public:
    AtParty(const FrameMsg& msg, const AtPartyRecord& record);
    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

private:
    static constexpr f32 ICON = 16, BORDER = 2;
    FrameSize Measure() override;

    // Zero means that there is no icon. Measure and the layout both rely on it.
    HFrame m_text, m_icon = 0;
};

AtParty::AtParty(const FrameMsg& msg, const AtPartyRecord& record)
    : AtAvoid(msg.frame, CharCliGetPlayerAgentId(record.player)) {
    // Fewer than two members are shown as the player's own label. That path returns before the
    // icon list is touched, so m_icon stays zero.
    if (record.count < 2) {
        m_text = AtGetParts().createPlayerLabel(m_frame, FOLLOWS_SIZE, 5, record.player, record.color, FONT_OUTLINE);
        return;
    }
    if (!s_partyIcon)
        s_partyIcon.reset(FrameImageListCreateFromTexture(IMG_DXT3, GR_BLEND_BY_ALPHA, 0, {16, 16}, {16, 16},
                                                          FileIdToName(AV_FILE_PARTY_ICON), 1));
    const CtlImageCell icon = {s_partyIcon.get(), 0};
    m_icon = FrameCreate(m_frame, FOLLOWS_SIZE, 6, CtlImageListProc, &icon);
    m_text = FrameCreate(m_frame, FOLLOWS_SIZE | CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | CTL_TEXT_CENTRE, 4,
                         CtlTextProc, TextEncodeNumber(record.count));
    CtlTextSetColor(m_text, record.color);
    FrameSendMessage(m_text, CTL_TEXT_SET_EFFECTS, FONT_OUTLINE);
}

// A number of 10 by 12 with its icon gives 31 by 20: 10 + 17 + 4, and the icon's 16 + 4.
FrameSize AtParty::Measure() {
    const FrameSize text = FrameGetDesiredSize(m_text, ANY_SIZE);
    return {text.width + (m_icon ? ICON + 1 : 0) + 2 * BORDER, std::max(text.height, m_icon ? ICON : 0) + 2 * BORDER};
}

intptr_t AtParty::OnMessage(const FrameMsg& msg, FrameArg a, FrameArg) {
    if (msg.message == FRAME_MSG_MEASURE) {
        *a.Ref<FrameMeasureMsg>().size = Measure();
    } else if (msg.message == FRAME_MSG_CLIENT_SIZE) {
        const FrameSize text = FrameGetDesiredSize(m_text, ANY_SIZE);
        const f32 height = a.Ref<FrameClientSizeMsg>().height;
        // Both parts are centred vertically. In the 31 by 20 label, the text is at (2, 4) and the
        // icon at (13, 2), which leaves BORDER free on the right.
        FrameSetRect(m_text, {BORDER, (height - text.height) / 2}, text);
        if (m_icon)
            FrameSetRect(m_icon, {BORDER + text.width + 1, (height - ICON) / 2}, {ICON, ICON});
    } else {
        OnMouseMessage(msg, a);
    }
    return 0;
}

}  // namespace

// Releases the icon list at a chosen time rather than at the destruction of static objects. A
// party label created later would load it again.
void AtNameShutdown() { s_partyIcon.reset(); }

intptr_t AtNameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return AtProc<AtName, AtNameRecord>(msg, a, b); }
intptr_t AtPartyProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return AtProc<AtParty, AtPartyRecord>(msg, a, b); }
