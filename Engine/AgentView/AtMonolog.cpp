#include "Base/Platform/Pr.h"
#include "Engine/AgentView/AtBase.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/GrGeo.h"
#include "Game/Client/CtFilter.h"

#include <algorithm>

using namespace IAgentView;

namespace {

class AtMonolog final : public AtAvoid {
public:
    AtMonolog(const FrameMsg& msg, const AtMonologRecord& record)
        : AtAvoid(msg.frame, record.agent), m_isShortened(record.isShortened), m_hasTimer(record.durationMs != 0) {
        if (m_hasTimer)
            FrameSetTimer(m_frame, 0, f32(record.durationMs) / 1000);
        FrameRegisterMessage(m_frame, UI_MSG_CHAT_FILTER_CHANGED);
        FrameEnable(m_frame, false);
    }
    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

private:
    static constexpr f32 BORDER = 4, TAIL_HEIGHT = 10, TAIL_WIDTH = 8, PADDING = 2;

    void SetText(u32 filterLevel);
    FrameSize Measure() override { return m_size; }
    void Place() override;
    void Draw(const FrameRect& rect) const;

    const bool m_isShortened;
    bool m_hasTimer;
    std::u16string m_decoded, m_shown;
    FrameSize m_size;
    f32 m_tail = 0;                                     // its left edge, from that of the frame
};

void AtMonolog::SetText(u32 filterLevel) {
    constexpr f32 widest = 256;
    m_shown = AtMonologClean(m_decoded, filterLevel, m_isShortened);
    const FrameSize text = FrameMeasureText(m_frame, m_shown.c_str(), u32(m_shown.size()), {0, 0, widest, 1e4f}, 0,
                                            FrameOwnStyle, 0);
    m_size = {std::max(text.width, TAIL_WIDTH) + 2 * (BORDER + PADDING) + 1,
              text.height + BORDER + TAIL_HEIGHT + PADDING};
    m_offset.y = m_size.height / 2;                     // the tail's tip is at the anchor
    if (!std::exchange(m_hasTimer, true))
        FrameSetTimer(m_frame, 0, AtGetParts().readingSeconds(m_shown.c_str()));
    FrameInvalidate(m_frame);
}

void AtMonolog::Place() {
    if (m_shown.empty())
        return;
    AtBase::Place();
    const f32 tail = std::clamp(m_point.x - box.left - TAIL_WIDTH / 2, BORDER, m_size.width - BORDER - TAIL_WIDTH);
    if (std::fabs(tail - m_tail) >= 1) {
        m_tail = tail;
        FrameInvalidate(m_frame);
    }
}

// The picture has borders that keep their size, and the tail in the middle of its lower one.
void AtMonolog::Draw(const FrameRect& r) const {
    const Vec2 columns[] = {{r.left, 0}, {r.left + BORDER, 0.0625f}, {r.left + m_tail, 0.4375f},
                            {r.left + m_tail + TAIL_WIDTH, 0.5625f}, {r.right - BORDER, 0.9375f}, {r.right, 1}};
    const Vec2 rows[] = {{r.top, 0}, {r.top - BORDER, 0.0625f}, {r.bottom + TAIL_HEIGHT, 0.84375f}, {r.bottom, 1}};
    std::vector<GrTexturedVertex> vertices;
    std::vector<u16> indices;
    for (const Vec2& column : columns)
        for (const Vec2& row : rows) {
            if (&column != std::end(columns) - 1 && &row != std::end(rows) - 1)
                for (u32 corner : {0, 4, 5, 0, 5, 1})
                    indices.push_back(u16(vertices.size() + corner));
            vertices.push_back({{column.x, row.x, 0}, {column.y, row.y}});
        }
    const auto balloon = GrPlainModel(
        GrPlainGeoset(vertices, indices).get(),
        MaterialOfFile(AV_FILE_BALLOON, GR_LAYER_CLAMPED | LAYER_FADED, GR_MATERIAL_FLAT).get(), GR_LAYER_EFFECTS);
    const HGrModel model = balloon.get();
    FrameAddModels(m_frame, 1, &model, 0);
    const f32 side = BORDER + PADDING;
    FrameAddText(m_frame, {.text = m_shown.c_str(), .rect = {r.left + side, r.bottom, r.right - side, r.top - BORDER},
                           .color = 0xFFFFFFFF}, 0);
}

intptr_t AtMonolog::OnMessage(const FrameMsg& msg, FrameArg a, FrameArg) {
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameTextSetKeyed(m_frame, a.Ref<FrameArg>().Ptr<const AtMonologRecord>()->text, 0);
        break;
    case FRAME_MSG_TEXT:
        m_decoded = a.Ref<FrameTextMsg>().text ? a.Ref<FrameTextMsg>().text : u"";
        SetText(PrGetChatFilterLevel());
        break;
    case UI_MSG_CHAT_FILTER_CHANGED:
        if (!m_decoded.empty())
            SetText(a.U32());
        break;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = m_size; break;
    case FRAME_MSG_HIT_CLIENT: *a.Ref<FrameHitTestMsg>().result = FRAME_HIT_NOTHING; break;
    case FRAME_MSG_TIMER: FrameAnimateAlpha(m_frame, FRAME_FADE_DESTROY, 1, 0, 1); break;
    case FRAME_MSG_CONTENT_BUILT:
        if (a.Ref<FrameContentMsg>().layers & 1 && !m_shown.empty())
            Draw(a.Ref<FrameContentMsg>().client);
        break;
    }
    return 0;
}

}  // namespace

// Links such as "[name;17]" keep their name only, and marks of paragraphs go. What is malformed ends either search.
std::u16string AtMonologClean(std::u16string text, u32 filterLevel, bool isShortened) {
    constexpr size_t longest = 31, NONE = std::u16string::npos;
    for (size_t open = text.find(u'['); open != NONE;) {
        const size_t semicolon = text.find(u';', open), close = text.find(u']', semicolon);
        if (close == NONE || semicolon == open + 1 || close == semicolon + 1)
            break;
        text.erase(semicolon, close - semicolon);
        open = text.find(u'[', semicolon);
    }
    for (size_t at = text.find(u'<'); at != NONE && text.compare(at, 3, u"<p>") == 0; at = text.find(u'<', at))
        text.erase(at, 3);
    if (isShortened)                                    // a player's words: his line breaks would fill the screen
        std::ranges::replace_if(text, [](char16_t c) { return c < u' '; }, u' ');
    CtFilterText(text.data(), filterLevel);
    if (isShortened && text.size() > longest)
        text.replace(longest - 3, NONE, u"...");
    return text;
}

intptr_t AtMonologProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return AtProc<AtMonolog, AtMonologRecord>(msg, a, b);
}
