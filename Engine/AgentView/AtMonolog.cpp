/*
 * Shows an agent's words in a balloon whose tail follows the agent, and cleans the text for it. On
 * creation the frame sets its keyed text; FRAME_MSG_TEXT then delivers the words, and SetText
 * derives the shown text, the size and, if needed, the timer from them. Place shifts the tail as
 * the balloon moves, and FRAME_MSG_CONTENT_BUILT draws from the size and tail position stored by
 * then. The timer's end starts a fade. AtMonologClean does the text work without needing a frame.
 */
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
        // A duration of 2500 ms becomes 2.5 s, counted from creation. With zero, the timer waits
        // for the first text, because the reading time depends on the words.
        if (m_hasTimer)
            FrameSetTimer(m_frame, 0, f32(record.durationMs) / 1000);
        FrameRegisterMessage(m_frame, UI_MSG_CHAT_FILTER_CHANGED);
        FrameEnable(m_frame, false);
    }
    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

private:
    // TAIL_HEIGHT includes the lower border, so a balloon's height has BORDER once, for the upper
    // side.
    static constexpr f32 BORDER = 4, TAIL_HEIGHT = 10, TAIL_WIDTH = 8, PADDING = 2;

    void SetText(u32 filterLevel);
    FrameSize Measure() override { return m_size; }
    void Place() override;
    HandlePtr<HGrModel> BuildBalloon(const FrameRect& rect) const;
    void Draw(const FrameRect& rect) const;

    const bool m_isShortened;
    // Once set, it stays set, so a later change of the filter doesn't restart the reading time.
    bool m_hasTimer;
    // The full text is kept beside the shown one because cleaning loses characters: a new filter
    // level has to start from the source, not from an already filtered text.
    std::u16string m_fullText, m_shownText;
    FrameSize m_size;
    f32 m_tail = 0;                                     // the left edge of the balloon's tail, relative to the frame
};

// Text of 100 by 20 gives a balloon of 113 by 36: 100 + 2 * 6 + 1, and 20 + 4 + 10 + 2.
void AtMonolog::SetText(u32 filterLevel) {
    constexpr f32 maxTextWidth = 256;
    m_shownText = AtMonologClean(m_fullText, filterLevel, m_isShortened);
    const FrameSize text = FrameMeasureText(m_frame, m_shownText.c_str(), u32(m_shownText.size()),
                                            {0, 0, maxTextWidth, 1e4f}, 0, FrameOwnStyle, 0);
    // Even very narrow text counts as TAIL_WIDTH. The width is thus at least 21, which leaves
    // Place a valid range for the tail, from 4 to 9; std::clamp is undefined if its bounds are
    // reversed.
    m_size = {std::max(text.width, TAIL_WIDTH) + 2 * (BORDER + PADDING) + 1,
              text.height + BORDER + TAIL_HEIGHT + PADDING};
    m_offset.y = m_size.height / 2;                     // the tail's tip is at the anchor
    if (!m_hasTimer) {
        FrameSetTimer(m_frame, 0, AtGetParts().readingSeconds(m_shownText.c_str()));
        m_hasTimer = true;
    }
    FrameInvalidate(m_frame);
}

// Without shown text there is nothing to point with, and m_size may not have been computed yet.
void AtMonolog::Place() {
    if (m_shownText.empty())
        return;
    AtBase::Place();
    // Centres the tail on m_point.x but keeps it between the side borders. In a balloon 113 wide,
    // its left edge stays from 4 to 101.
    const f32 tail = std::clamp(m_point.x - box.left - TAIL_WIDTH / 2, BORDER, m_size.width - BORDER - TAIL_WIDTH);
    // Moving the tail means building a new model, so shifts of less than one unit are ignored.
    if (std::fabs(tail - m_tail) >= 1) {
        m_tail = tail;
        FrameInvalidate(m_frame);
    }
}

// A line of a grid: its position in the frame, and the texture's coordinate there.
struct GridLine { f32 position, texture; };

// Creates the rectangles between the lines of a grid, each of two triangles.
auto MakeGrid(std::span<const GridLine> columns, std::span<const GridLine> rows) {
    // The vertices are stored column by column, so this is also the distance between the indices
    // of horizontal neighbours.
    const u32 rowCount = u32(rows.size());
    std::vector<GrTexturedVertex> vertices;
    for (const GridLine& column : columns)
        for (const GridLine& row : rows)
            vertices.push_back({{column.position, row.position, 0}, {column.texture, row.texture}});
    std::vector<u16> indices;
    for (u32 column = 0; column + 1 < columns.size(); ++column)
        for (u32 row = 0; row + 1 < rowCount; ++row)
            for (u32 corner : {0u, rowCount, rowCount + 1, 0u, rowCount + 1, 1u})
                indices.push_back(u16(column * rowCount + row + corner));
    return GrPlainGeoset(vertices, indices);
}

// Creates the model of the balloon. The borders of its texture aren't stretched. In the texture, the tail is in the
// middle of the lower border.
HandlePtr<HGrModel> AtMonolog::BuildBalloon(const FrameRect& rect) const {
    // The texture's borders and tail have as many pixels as they have units in the frame, which
    // keeps their scale at 1. The tail is from 28/64 to 36/64 across.
    constexpr f32 textureSize = 64;                     // pixels
    constexpr f32 textureBorder = BORDER / textureSize;
    constexpr f32 textureTailLeft = (textureSize - TAIL_WIDTH) / 2 / textureSize;
    constexpr f32 textureTailRight = (textureSize + TAIL_WIDTH) / 2 / textureSize;
    constexpr f32 textureTailTop = (textureSize - TAIL_HEIGHT) / textureSize;
    const GridLine columns[] = {{rect.left, 0},
                                {rect.left + BORDER, textureBorder},
                                {rect.left + m_tail, textureTailLeft},
                                {rect.left + m_tail + TAIL_WIDTH, textureTailRight},
                                {rect.right - BORDER, 1 - textureBorder},
                                {rect.right, 1}};
    // Positions grow upwards while texture coordinates grow downwards, so the rows run from the
    // frame's top to its bottom.
    const GridLine rows[] = {{rect.top, 0},
                             {rect.top - BORDER, textureBorder},
                             {rect.bottom + TAIL_HEIGHT, textureTailTop},
                             {rect.bottom, 1}};
    return GrPlainModel(MakeGrid(columns, rows).get(),
                        MaterialFromFile(AV_FILE_BALLOON, GR_LAYER_CLAMPED | LAYER_FADED, GR_MATERIAL_FLAT).get(),
                        GR_LAYER_EFFECTS);
}

// Draws the balloon and its text.
void AtMonolog::Draw(const FrameRect& rect) const {
    const HandlePtr<HGrModel> balloon = BuildBalloon(rect);
    const HGrModel model = balloon.get();
    FrameAddModels(m_frame, 1, &model, 0);
    // The text begins at the top. The balloon is high enough to keep the text above the tail.
    const f32 side = BORDER + PADDING;
    const FrameRect textRect = {rect.left + side, rect.bottom, rect.right - side, rect.top - BORDER};
    FrameAddText(m_frame, {.text = m_shownText.c_str(), .rect = textRect, .color = 0xFFFFFFFF}, 0);
}

intptr_t AtMonolog::OnMessage(const FrameMsg& msg, FrameArg a, FrameArg) {
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        // The record's text is a key, not the words themselves, so nothing can be measured yet.
        FrameTextSetKeyed(m_frame, a.Ref<FrameArg>().Ptr<const AtMonologRecord>()->text, 0);
        break;
    case FRAME_MSG_TEXT:
        // A null text becomes an empty one. SetText still runs, so that a balloon without a
        // duration gets its timer and goes away.
        m_fullText = a.Ref<FrameTextMsg>().text ? a.Ref<FrameTextMsg>().text : u"";
        SetText(PrGetChatFilterLevel());
        break;
    case UI_MSG_CHAT_FILTER_CHANGED:
        // Before the text arrives, SetText would start the timer with the reading time of an empty
        // string.
        if (!m_fullText.empty())
            SetText(a.U32());
        break;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = m_size; break;
    case FRAME_MSG_HIT_CLIENT: *a.Ref<FrameHitTestMsg>().result = FRAME_HIT_NOTHING; break;
    case FRAME_MSG_TIMER: FrameAnimateAlpha(m_frame, FRAME_FADE_DESTROY, 1, 0, 1); break;
    case FRAME_MSG_CONTENT_BUILT:
        // The content is rebuilt by layers, one bit for each; the balloon belongs to layer 0.
        if (a.Ref<FrameContentMsg>().layers & 1 && !m_shownText.empty())
            Draw(a.Ref<FrameContentMsg>().client);
        break;
    }
    return 0;
}

constexpr size_t NOT_FOUND = std::u16string::npos;

// Replaces links such as "[name;17]" with "[name]". Stops at the first one that is malformed.
void RemoveLinkNumbers(std::u16string& text) {
    size_t open = text.find(u'[');
    while (open != NOT_FOUND) {
        const size_t semicolon = text.find(u';', open);
        if (semicolon == NOT_FOUND)
            return;
        const size_t close = text.find(u']', semicolon);
        if (close == NOT_FOUND)
            return;
        const bool hasName = semicolon > open + 1, hasNumber = close > semicolon + 1;
        if (!hasName || !hasNumber)
            return;
        // In "[name;17]", this erases three characters from index 5. The bracket then stands at
        // index 5, where the search for the next link goes on.
        text.erase(semicolon, close - semicolon);
        open = text.find(u'[', semicolon);
    }
}

// Removes the paragraph marks. Stops at the first "<" that begins something else.
void RemoveParagraphMarks(std::u16string& text) {
    constexpr std::u16string_view mark = u"<p>";
    size_t position = text.find(u'<');
    while (position != NOT_FOUND && text.compare(position, mark.size(), mark) == 0) {
        text.erase(position, mark.size());
        // Searches from the same index because the following text has moved there; this also finds
        // the second mark of "<p><p>".
        position = text.find(u'<', position);
    }
}

}  // namespace

// The order matters: links and marks go first so that they don't count towards the length, and the
// filter runs before the cut so that it sees whole words. The text is a copy, so the caller's
// string stays as it was.
std::u16string AtMonologClean(std::u16string text, u32 filterLevel, bool isShortened) {
    constexpr size_t maxLength = 31;
    RemoveLinkNumbers(text);
    RemoveParagraphMarks(text);
    if (isShortened)                                    // written by a player: line breaks could fill the screen
        std::ranges::replace_if(text, [](char16_t c) { return c < u' '; }, u' ');
    CtFilterText(text.data(), filterLevel);
    // A text of 40 characters keeps its first 28 and gets three dots, 31 in total. One of exactly
    // 31 stays whole.
    if (isShortened && text.size() > maxLength)
        text.replace(maxLength - 3, NOT_FOUND, u"...");
    return text;
}

intptr_t AtMonologProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return AtProc<AtMonolog, AtMonologRecord>(msg, a, b);
}
