#include "Engine/Frame/FrInternal.h"

#include "Engine/Graphics/FntColor.h"
#include "Engine/Graphics/GrFont.h"
#include "Engine/Text/Text.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace {

// Returns true for East Asian characters. A line may end next to them, unless the lists below forbid it.
bool IsEastAsian(char16_t c) {
    return (c >= 0x3000 && c <= 0x9FAF) || (c >= 0xAC00 && c <= 0xD7A3) || (c >= 0xF900 && c <= 0xFAFF) ||
           (c >= 0xFF00 && c <= 0xFFDC);
}
constexpr char16_t NO_BREAK_BEFORE[] = {
    0x0021, 0x0022, 0x0025, 0x0027, 0x0029, 0x002C, 0x002E, 0x003A, 0x003B, 0x003F, 0x005D, 0x007D, 0x00B0, 0x00B7,
    0x2013, 0x2014, 0x2019, 0x201D, 0x2022, 0x2025, 0x2026, 0x2027, 0x2032, 0x2033, 0x3001, 0x3002, 0x3009, 0x300B,
    0x300D, 0x300F, 0x3011, 0x3015, 0x301E, 0x3041, 0x3043, 0x3045, 0x3047, 0x3049, 0x3063, 0x3083, 0x3085, 0x3087,
    0x308E, 0x30A1, 0x30A3, 0x30A5, 0x30A7, 0x30A9, 0x30C3, 0x30E3, 0x30E5, 0x30E7, 0x30EE, 0x30FB, 0x30FC, 0xFF01,
    0xFF05, 0xFF09, 0xFF0C, 0xFF0E, 0xFF1A, 0xFF1B, 0xFF1F, 0xFF3D, 0xFF5D, 0xFF61, 0xFF64, 0xFF70, 0xFF9E, 0xFF9F,
    0xFFE0};
constexpr char16_t NO_BREAK_AFTER[] = {0x0028, 0x005B, 0x005C, 0x007B, 0x00A5, 0x2018, 0x2019, 0x201C,
                                       0x2035, 0x3008, 0x300A, 0x300C, 0x300E, 0x3010, 0x3014, 0x301D,
                                       0xFF04, 0xFF08, 0xFF3B, 0xFF5B, 0xFFE1, 0xFFE5, 0xFFE6};

// Returns true if a new line may begin with this character.
bool MayBreakBefore(const char16_t* character, const char16_t* begin) {
    if (*character == '\n')
        return true;
    if (character == begin)
        return *character <= ' ';
    if (*character > ' ' && !IsEastAsian(*character) && !IsEastAsian(character[-1]))
        return false;
    return !std::binary_search(std::begin(NO_BREAK_BEFORE), std::end(NO_BREAK_BEFORE), *character) &&
           !std::binary_search(std::begin(NO_BREAK_AFTER), std::end(NO_BREAK_AFTER), character[-1]);
}

struct Font {
    HandlePtr<HGrFont> handle;
    f32 height = 0;
    u32 effects = 0;
    GrColor color = 0;

    // Returns how many of the characters fit into the width. `width` receives their total width.
    u32 Measure(const char16_t* text, u32 count, f32 availableWidth, f32& width) const {
        u32 fitting = 0;
        GrFontMeasure(handle.get(), text, count, std::max(availableWidth, 0.0f), height, effects, fitting, width);
        return std::min(fitting, count);
    }
};

Font GetFont(const CFrame& frame, const FrameTextParams& params, s32 styleId) {
    const TextStyle& style = TextStyleGet(styleId < 0 ? frame.textStyle : u32(styleId));
    Font font;
    HGrFont handle;
    FontGet(style.fontId, &handle, &font.height, &font.effects);
    font.handle.reset(handle);
    ASSERT(font.height > 0);
    font.effects |= params.effects | style.effects;
    // Only one of the effects that draw the glyphs' edges can be used.
    constexpr u32 edgeEffects[] = {FONT_BOLD, FONT_OUTLINE, FONT_SHADOW_SOFT, FONT_SHADOW};
    constexpr u32 allEdgeEffects = FONT_BOLD | FONT_OUTLINE | FONT_SHADOW_SOFT | FONT_SHADOW;
    for (u32 effect : edgeEffects)
        if (font.effects & effect) {
            font.effects = (font.effects & ~allEdgeEffects) | effect;
            break;
        }
    font.color = params.color >> 24 ? params.color : style.color.Argb();
    ASSERT(font.color >> 24);
    return font;
}

u32 TextLength(const char16_t* text, u32 limit) {
    u32 length = 0;
    while (length < limit && text[length])
        ++length;
    return length;
}

// The font of a part of the text.
struct PartFont {
    Font font;
    const char16_t* end;                    // of the part
};

// Returns the fonts of all parts, in the order of the text. A text in one style is a single part.
std::vector<PartFont> GetFonts(const CFrame& frame, const FrameTextParams& params) {
    std::vector<PartFont> fonts;
    if (params.parts.empty())
        fonts.push_back({GetFont(frame, params, params.style), params.text + TextLength(params.text, params.count)});
    const char16_t* end = params.text;
    for (const FrameTextPart& part : params.parts) {
        end += part.length;
        fonts.push_back({GetFont(frame, params, part.style), end});
    }
    return fonts;
}

struct Line {
    const char16_t* text;
    u32 drawn;                              // number of characters
    u32 consumed;                           // including the space or line feed at the end, which isn't drawn
    f32 width, height;
};

// Returns how many of the characters fit into the width, and sets the size of the line to that of these characters.
u32 MeasureLine(const std::vector<PartFont>& fonts, u32 count, f32 availableWidth, Line& line) {
    const char16_t* position = line.text;
    const char16_t* const end = position + count;
    line.width = line.height = 0;
    for (const auto& [font, partEnd] : fonts) {
        if (partEnd <= position)
            continue;
        const u32 partCount = u32(std::min(partEnd, end) - position);
        f32 width;
        const u32 fitting = font.Measure(position, partCount, availableWidth - line.width, width);
        line.width += width;
        if (fitting > 0 || position == line.text)       // an empty line is as high as the font at its start
            line.height = std::max(line.height, font.height);
        position += fitting;
        if (fitting < partCount || position == end)
            break;
    }
    return u32(position - line.text);
}

struct LineBreak {
    const char16_t* end;                    // of the characters that are drawn
    const char16_t* nextLine;
};

// Finds the last position up to `limit` at which a new line may begin.
LineBreak FindLineBreak(const char16_t* text, const char16_t* limit, bool isIndented) {
    const char16_t* position = limit;
    while (position > text && !MayBreakBefore(position, text))
        --position;
    if (!MayBreakBefore(position, text)) {
        // The first word doesn't fit. After an indent, move it to the next line, which is longer. Otherwise, divide it.
        return isIndented ? LineBreak{text, text} : LineBreak{limit, limit};
    }
    const char16_t* end = position;
    while (end > text && end[-1] <= ' ')
        --end;
    const bool isBlank = *position <= ' ';      // isn't drawn at the start of the next line
    return {end, isBlank ? position + 1 : position};
}

// Decides where a line ends if `fitting` characters fit into the width. `isIndented` means that the line already begins
// with other text.
LineBreak ChooseLineBreak(const char16_t* text, u32 fitting, u32 remaining, bool isIndented) {
    const char16_t* limit = std::find(text, text + fitting, u'\n');
    const bool isLastLine = limit == text + remaining;
    if (isLastLine)
        return {limit, limit};
    const LineBreak lineBreak = FindLineBreak(text, limit, isIndented);
    // Only an indented line can be empty. Others have at least one character, even if that doesn't fit.
    const bool isEmpty = lineBreak.nextLine == text;
    return isEmpty && !isIndented ? LineBreak{text + 1, text + 1} : lineBreak;
}

// Removes one line from the text. `indent` is where it begins.
Line TakeLine(const std::vector<PartFont>& fonts, const char16_t*& text, u32& remaining, f32 width, f32 indent,
              bool singleLine) {
    Line line{text, 0, 0, 0, 0};
    const u32 fitting = MeasureLine(fonts, remaining, width - indent, line);
    const LineBreak lineBreak =
        singleLine ? LineBreak{text + fitting, text + fitting} : ChooseLineBreak(text, fitting, remaining, indent > 0);
    line.drawn = u32(lineBreak.end - text);
    line.consumed = u32(lineBreak.nextLine - text);
    const bool isShortened = line.drawn != fitting;     // the end of the line has moved to the next one
    if (isShortened)
        MeasureLine(fonts, line.drawn, width, line);
    remaining -= line.consumed;
    text = lineBreak.nextLine;
    return line;
}

constexpr f32 LINE_GAP = 2;

u32 MaxLines(u32 flags, f32 height, f32 lineHeight) {
    constexpr f32 unlimited = 4194303;
    if (flags & FRAME_TEXT_SINGLE_LINE)
        return 1;
    if (height > unlimited)
        return 1000;
    return std::max(u32(std::lround((height + LINE_GAP) / (lineHeight + LINE_GAP))), 1u);
}

// Returns the lower edge of the first line.
f32 GetFirstLineY(u32 flags, const FrameRect& rect, f32 lineHeight, f32 lineCount) {
    f32 y = rect.top - lineHeight;
    if (flags & FRAME_TEXT_BOTTOM)
        y = rect.bottom + (lineHeight + LINE_GAP) * (lineCount - 1);
    else if (flags & FRAME_TEXT_MIDDLE)
        y = (rect.bottom + rect.top + (lineHeight + LINE_GAP) * lineCount - LINE_GAP) / 2 - lineHeight;
    return std::min(y, rect.top);
}

f32 GetLineX(u32 flags, const FrameRect& rect, f32 lineWidth) {
    if (flags & FRAME_TEXT_RIGHT)
        return rect.right - lineWidth;
    if (flags & FRAME_TEXT_CENTRE)
        return (rect.left + rect.right) / 2 - lineWidth / 2;
    return rect.left;
}

// Divides a string into lines, and stops after `maxLines`. The result is valid until the next call.
const std::vector<Line>& DivideText(const std::vector<PartFont>& fonts, const FrameTextParams& params, f32 width,
                                    u32 maxLines, f32 firstIndent) {
    static std::vector<Line> lines;         // static to reuse its memory
    lines.clear();
    const char16_t* text = params.text;
    u32 remaining = u32(fonts.back().end - text);
    while (remaining && lines.size() < maxLines) {
        const f32 indent = lines.empty() ? firstIndent : 0;
        lines.push_back(TakeLine(fonts, text, remaining, width, indent, params.flags & FRAME_TEXT_SINGLE_LINE));
    }
    return lines;
}

// Places the lines in the rectangle, and adds a model for each line if `params.models` isn't null. `out.pen` can
// contain the position where the previous text ended. The first line then begins at the pen's x, and the pen moves to
// the end of the last line.
void PlaceLines(const Font& font, const std::vector<Line>& lines, const FrameTextParams& params, const FrameRect& rect,
                FrameTextOut& out) {
    const f32 pixel = FrameGetPixelSize();
    FrameRect bounds{rect.right, rect.top, rect.left, rect.bottom};     // the lines extend this empty rectangle
    Vec2 pen = out.pen ? *out.pen : Vec2{};
    f32 y = GetFirstLineY(params.flags, rect, lines.front().height, f32(lines.size()));
    for (const Line& line : lines) {
        const bool isFirst = &line == &lines.front();
        f32 x = GetLineX(params.flags, rect, line.width);
        if (isFirst && out.pen) {
            // The text before the pen counts as a part of the line, so the bounds begin there. Centring the line in the
            // space that remains to the right of the pen moves it by half of the pen's x.
            bounds.left = x;
            x += params.flags & FRAME_TEXT_CENTRE ? pen.x / 2 : pen.x;
        }
        if (!isFirst) {
            const f32 lineDistance = LINE_GAP * pixel + line.height;
            pen.y -= lineDistance;
            y -= lineDistance;
        }
        pen.x = x + line.width - rect.left;
        const Vec2 position{std::nearbyint(x / pixel) * pixel, std::nearbyint(y / pixel) * pixel};
        const FrameRect box{position.x, position.y, position.x + line.width, position.y + line.height};
        bounds = {std::min(bounds.left, box.left), std::min(bounds.bottom, box.bottom),
                  std::max(bounds.right, box.right), std::max(bounds.top, box.top)};
        if (out.lines)
            out.lines->push_back({line.text, line.drawn, line.consumed, box});
        if (params.models)
            params.models->push_back(GrFontBuildModel(font.handle.get(), line.text, line.drawn, font.height,
                                                      {position.x, position.y, 0},
                                                      {box.left, box.bottom, box.right, box.top}, font.color,
                                                      font.effects));
    }
    if (out.pen)
        *out.pen = pen;
    if (out.bounds)
        *out.bounds = bounds;
}

static void SetResultsForEmptyText(const FrameRect& rect, FrameTextOut& out) {
    if (out.consumed)
        *out.consumed = 0;
    if (out.bounds)
        *out.bounds = {rect.left, rect.top, rect.left, rect.top};
}

// Divides a string into lines and places them in the rectangle. Adds a model for each line if the caller needs models.
void Layout(CFrame& frame, const FrameTextParams& params) {
    ASSERT(params.text && (params.out || params.models));
    ASSERT(params.parts.empty() || !params.models);
    FrameTextOut unusedResults;
    FrameTextOut& out = params.out ? *params.out : unusedResults;
    FrameRect rect = params.rect;
    // The first line begins at the pen. Afterwards, the pen is at the end of the last line.
    const Vec2 start = out.pen ? *out.pen : Vec2{};
    if (out.pen)
        rect.top = std::max(rect.top + start.y, rect.bottom);
    if (!params.count || !*params.text) {       // return early: frames without a size are measured again and again
        SetResultsForEmptyText(rect, out);
        return;
    }
    const std::vector<PartFont> fonts = GetFonts(frame, params);
    const Font& font = fonts.front().font;
    const f32 width = std::max(rect.Width(), 0.0f);
    // If the width is negative, nothing fits, so only one line is laid out.
    const f32 height = rect.Width() < 0 ? 0 : std::max(rect.Height(), 0.0f);
    const u32 maxLines = MaxLines(params.flags, height, font.height);       // at least 1
    const std::vector<Line>& lines = DivideText(fonts, params, width, maxLines, start.x);
    if (out.consumed)
        *out.consumed = u32(lines.back().text + lines.back().consumed - params.text);
    PlaceLines(font, lines, params, rect, out);
}

// A string that is being decoded for a frame.
struct PendingText {
    HFrame frame;
    uintptr_t key;
};
using PendingTexts = std::map<std::pair<HFrame, uintptr_t>, std::unique_ptr<PendingText>>;
PendingTexts& GetPendingTexts() {
    static PendingTexts texts;
    return texts;
}

void OnTextDecoded(void* parameter, const char16_t* text) {
    PendingText pending = *static_cast<PendingText*>(parameter);
    GetPendingTexts().erase({pending.frame, pending.key});
    FrameTextMsg msg{pending.key, text};
    if (CFrame* frame = FrFind(pending.frame))
        FrSend(*frame, FRAME_MSG_TEXT, &msg);
}

}  // namespace

void FrTextOnDestroyed(CFrame& frame) {
    PendingTexts& texts = GetPendingTexts();
    auto first = texts.lower_bound({frame.id, 0}), last = first;
    for (; last != texts.end() && last->first.first == frame.id; ++last)
        TextCancelDecode(OnTextDecoded, last->second.get());
    texts.erase(first, last);
}

void FrameLayoutText(HFrame frame, const FrameTextParams& params) { Layout(FrGet(frame), params); }

FrameSize FrameMeasureText(HFrame frame, const char16_t* text, u32 count, const FrameRect& rect, u32 flags, s32 style,
                           u32 effects, FrameTextOut* callerOut) {
    FrameRect bounds;
    FrameTextOut out = callerOut ? *callerOut : FrameTextOut{};
    if (!out.bounds)
        out.bounds = &bounds;
    Layout(FrGet(frame), {text, count, rect, flags, style, effects, 0, &out, nullptr});
    return out.bounds->Size();
}

void FrameAddText(HFrame id, const FrameTextParams& params, u32 layer) {
    CFrame& frame = FrGet(id);
    static std::vector<HGrModel> ownedModels;   // static to reuse its memory
    ownedModels.clear();
    FrameTextParams newParams = params;
    if (!newParams.models)
        newParams.models = &ownedModels;
    size_t first = newParams.models->size();
    Layout(frame, newParams);
    u32 count = u32(newParams.models->size() - first);
    if (!count)
        return;
    if (params.models)                      // the caller keeps its references, so the frame gets new ones
        FrameAddModels(id, count, params.models->data() + first, layer);
    else
        FrContentAddModels(frame, count, ownedModels.data(), layer);
}

void FrameAddTextRecord(HFrame frame, const char16_t* text, u32 count, const FrameRect& rect, u32 flags, u32 effects,
                        FrameTextOut* out, std::vector<HGrModel>* models) {
    FrameAddText(frame, {text, count, rect, flags, FrameOwnStyle, effects, 0, out, models}, FrameTextLayer);
}

void FrameTextSetKeyed(HFrame frame, const char16_t* encoded, uintptr_t key) {
    ASSERT(encoded);
    FrGet(frame);
    auto& pending = GetPendingTexts()[{frame, key}];
    if (pending)
        TextCancelDecode(OnTextDecoded, pending.get());
    pending = std::make_unique<PendingText>(PendingText{frame, key});
    TextDecodeAsync(encoded, OnTextDecoded, pending.get());
}
