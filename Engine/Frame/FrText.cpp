#include "Engine/Frame/FrInternal.h"

#include "Engine/Graphics/GrFont.h"
#include "Engine/Text/Text.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace {

// Characters of East Asian text, which may break anywhere but before and after the signs below.
bool IsWide(char16_t c) {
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

bool MayBreakBefore(const char16_t* at, const char16_t* begin) {
    if (*at == '\n')
        return true;
    if (at == begin)
        return *at <= ' ';
    if (*at > ' ' && !IsWide(*at) && !IsWide(at[-1]))
        return false;
    return !std::binary_search(std::begin(NO_BREAK_BEFORE), std::end(NO_BREAK_BEFORE), *at) &&
           !std::binary_search(std::begin(NO_BREAK_AFTER), std::end(NO_BREAK_AFTER), at[-1]);
}

struct Font {
    HandlePtr<HGrFont> handle;
    f32 height = 0;
    u32 effects = 0;
    GrColor color = 0;

    // How many of the characters fit into the width, and how wide they are.
    u32 Measure(const char16_t* text, u32 count, f32 room, f32& width) const {
        u32 fitting = 0;
        GrFontMeasure(handle.get(), text, count, std::max(room, 0.0f), height, effects, fitting, width);
        return std::min(fitting, count);
    }
};

Font PickFont(const CFrame& frame, const FrameTextParams& params) {
    const TextStyle& style = TextStyleGet(params.style < 0 ? frame.textStyle : u32(params.style));
    Font font;
    HGrFont handle;
    FontGet(style.fontId, &handle, &font.height, &font.effects);
    font.handle.reset(handle);
    ASSERT(font.height > 0);
    font.effects |= params.effects | style.effects;
    // Of the effects that draw the glyphs' edges only one can be had.
    constexpr u32 exclusive[] = {0x1, 0x8, 0x40, 0x10}, all = 0x59;
    for (u32 effect : exclusive)
        if (font.effects & effect) {
            font.effects = (font.effects & ~all) | effect;
            break;
        }
    font.color = params.color >> 24 ? params.color : style.color.Argb();
    ASSERT(font.color >> 24);
    return font;
}

struct Line {
    const char16_t* text;
    u32 drawn;
    u32 consumed;
    f32 width;
};

// Takes one line off the text. `indent` is where it begins.
Line BreakLine(const Font& font, const char16_t*& text, u32& rest, f32 width, f32 indent, bool singleLine) {
    Line line{text, 0, 0, 0};
    u32 fitting = font.Measure(text, rest, width - indent, line.width);
    const char16_t* end = text + fitting;
    const char16_t* next = end;
    if (!singleLine) {
        const char16_t* feed = std::find(text, end, u'\n');
        end = next = feed;
        if (feed != text + rest) {
            const char16_t* at = feed;
            while (at > text && !MayBreakBefore(at, text))
                --at;
            if (MayBreakBefore(at, text)) {
                end = at;
                while (end > text && end[-1] <= ' ')
                    --end;
                next = *at <= ' ' ? at + 1 : at;
            } else if (indent > 0) {
                end = next = text;          // the word moves to a line of its own
            }
        }
    }
    // A width too small for one character must not stop the text.
    if (next == text && indent <= 0 && !singleLine)
        end = next = text + 1;
    line.drawn = u32(end - text);
    line.consumed = u32(next - text);
    if (line.drawn != fitting)
        font.Measure(text, line.drawn, width, line.width);
    rest -= line.consumed;
    text = next;
    return line;
}

constexpr f32 LINE_GAP = 2;

u32 MaxLines(u32 flags, f32 room, f32 lineHeight) {
    constexpr f32 unlimited = 4194303;
    if (flags & FRAME_TEXT_SINGLE_LINE)
        return 1;
    if (room > unlimited)
        return 1000;
    return std::max(u32(std::lround((room + LINE_GAP) / (lineHeight + LINE_GAP))), 1u);
}

u32 TextLength(const char16_t* text, u32 limit) {
    u32 length = 0;
    while (length < limit && text[length])
        ++length;
    return length;
}

void Layout(CFrame& frame, const FrameTextParams& params) {
    ASSERT(params.text && (params.out || params.models));
    FrameTextOut none;
    FrameTextOut& out = params.out ? *params.out : none;
    FrameRect rect = params.rect;
    if (out.pen)
        rect.top = std::max(rect.top + out.pen->y, rect.bottom);
    if (!params.count || !*params.text) {       // frames without a size ask for it again and again, in long lists too
        if (out.consumed)
            *out.consumed = 0;
        if (out.bounds)
            *out.bounds = {rect.left, rect.top, rect.left, rect.top};
        return;
    }
    Font font = PickFont(frame, params);
    f32 pixel = FrameGetPixelSize(), h = font.height;
    f32 width = std::max(rect.Width(), 0.0f), height = rect.Width() < 0 ? 0 : std::max(rect.Height(), 0.0f);

    u32 rest = TextLength(params.text, params.count), most = MaxLines(params.flags, height, h);
    const char16_t* text = params.text;
    static std::vector<Line> lines;         // keeps its room
    lines.clear();
    while (rest && lines.size() < most) {
        f32 indent = out.pen && lines.empty() ? out.pen->x : 0;
        lines.push_back(BreakLine(font, text, rest, width, indent, params.flags & FRAME_TEXT_SINGLE_LINE));
    }
    if (out.consumed)
        *out.consumed = u32(text - params.text);
    FrameRect bounds{rect.right, rect.top, rect.left, rect.bottom};

    f32 n = f32(lines.size()), y = rect.top - h;
    if (params.flags & FRAME_TEXT_BOTTOM)
        y = rect.bottom + (h + LINE_GAP) * (n - 1);
    else if (params.flags & FRAME_TEXT_MIDDLE)
        y = (rect.bottom + rect.top + (h + LINE_GAP) * n - LINE_GAP) / 2 - h;
    y = std::min(y, rect.top);
    for (size_t i = 0; i < lines.size(); ++i) {
        const Line& line = lines[i];
        f32 x = rect.left;
        if (params.flags & FRAME_TEXT_RIGHT)
            x = rect.right - line.width;
        else if (params.flags & FRAME_TEXT_CENTRE)
            x = (rect.left + rect.right) / 2 - line.width / 2;
        if (out.pen) {
            if (i) {
                out.pen->y -= LINE_GAP * pixel + h;
            } else {
                bounds.left = x;
                x += params.flags & FRAME_TEXT_CENTRE ? out.pen->x / 2 : out.pen->x;
            }
            out.pen->x = x + line.width - rect.left;
        }
        Vec2 at{std::nearbyint(x / pixel) * pixel, std::nearbyint(y / pixel) * pixel};
        FrameRect box{at.x, at.y, at.x + line.width, at.y + h};
        bounds = {std::min(bounds.left, box.left), std::min(bounds.bottom, box.bottom),
                  std::max(bounds.right, box.right), std::max(bounds.top, box.top)};
        if (out.lines)
            out.lines->push_back({line.text, line.drawn, line.consumed, box});
        if (params.models)
            params.models->push_back(GrFontBuildModel(font.handle.get(), line.text, line.drawn, h, {at.x, at.y, 0},
                                                      {box.left, box.bottom, box.right, box.top}, font.color,
                                                      font.effects));
        y -= LINE_GAP * pixel + h;
    }
    if (out.bounds)
        *out.bounds = bounds;
}

// Texts on their way to a frame.
struct Keyed {
    HFrame frame;
    uintptr_t key;
};
using KeyedTexts = std::map<std::pair<HFrame, uintptr_t>, std::unique_ptr<Keyed>>;
KeyedTexts& Pending() {
    static KeyedTexts texts;
    return texts;
}

void KeyedDecoded(void* parameter, const char16_t* text) {
    Keyed keyed = *static_cast<Keyed*>(parameter);
    Pending().erase({keyed.frame, keyed.key});
    FrameTextMsg msg{keyed.key, text};
    if (CFrame* frame = FrFind(keyed.frame))
        FrSend(*frame, FRAME_MSG_TEXT, &msg);
}

}  // namespace

void FrTextsDestroyed(CFrame& frame) {
    KeyedTexts& texts = Pending();
    auto first = texts.lower_bound({frame.id, 0}), last = first;
    for (; last != texts.end() && last->first.first == frame.id; ++last)
        TextCancelDecode(KeyedDecoded, last->second.get());
    texts.erase(first, last);
}

void FrameLayoutText(HFrame frame, const FrameTextParams& params) { Layout(FrGet(frame), params); }

FrameSize FrameMeasureText(HFrame frame, const char16_t* text, u32 count, const FrameRect& rect, u32 flags, s32 style,
                           u32 effects, FrameTextOut* callersOut) {
    FrameRect bounds;
    FrameTextOut out = callersOut ? *callersOut : FrameTextOut{};
    if (!out.bounds)
        out.bounds = &bounds;
    Layout(FrGet(frame), {text, count, rect, flags, style, effects, 0, &out, nullptr});
    return out.bounds->Size();
}

void FrameAddText(HFrame id, const FrameTextParams& params, u32 layer) {
    CFrame& frame = FrGet(id);
    static std::vector<HGrModel> own;       // keeps its room
    own.clear();
    FrameTextParams call = params;
    if (!call.models)
        call.models = &own;
    size_t first = call.models->size();
    Layout(frame, call);
    u32 count = u32(call.models->size() - first);
    if (!count)
        return;
    if (params.models)
        FrameAddModels(id, count, params.models->data() + first, layer);
    else
        FrContentAdd(frame, count, own.data(), layer);
}

void FrameAddTextRecord(HFrame frame, const char16_t* text, u32 count, const FrameRect& rect, u32 flags, u32 effects,
                        FrameTextOut* out, std::vector<HGrModel>* models) {
    FrameAddText(frame, {text, count, rect, flags, FrameOwnStyle, effects, 0, out, models}, FrameTextLayer);
}

void FrameTextSetKeyed(HFrame frame, const char16_t* coded, uintptr_t key) {
    ASSERT(coded);
    FrGet(frame);
    auto& keyed = Pending()[{frame, key}];
    if (keyed)
        TextCancelDecode(KeyedDecoded, keyed.get());
    keyed = std::make_unique<Keyed>(Keyed{frame, key});
    TextDecodeAsync(coded, KeyedDecoded, keyed.get());
}
