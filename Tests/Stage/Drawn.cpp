#include "Tests/Stage/Drawn.h"

#include "Base/rtl/Str.h"

#include <cmath>
#include <utility>

DrawnFrame g_drawing;
static DrawnFrame s_last;
static bool s_isRecorded = true;

std::string GetDrawing() { return s_last.lines; }
std::vector<std::string> GetDrawnLines() {
    std::vector<std::string> lines;
    for (size_t at = 0, end; (end = s_last.lines.find('\n', at)) != std::string::npos; at = end + 1)
        lines.push_back(s_last.lines.substr(at, end - at));
    return lines;
}
bool IsDrawn(const std::string& part) { return s_last.lines.find(part) != std::string::npos; }
void RecordDrawing(bool on) { s_isRecorded = on; }
u32  CountDrawnModels() { return s_last.models; }

bool IsDrawingRecorded() { return s_isRecorded; }
void DrawnEndFrame() { s_last = std::exchange(g_drawing, {}); }
void ClearDrawing() { s_last = g_drawing = {}; }

static std::string Number(f32 value) {
    char text[32];
    snprintf(text, sizeof text, "%.4g", double(std::fabs(value) < 0.005f ? 0 : std::round(value * 100) / 100));
    return text;
}
std::string DrawnNumbers(f32 a, f32 b, f32 c, f32 d) {
    return Number(a) + " " + Number(b) + " " + Number(c) + " " + Number(d);
}
std::string DrawnText(const char16_t* text, size_t count) {
    std::string out;
    for (size_t i = 0; i < count && text[i]; ++i)
        out += text[i] < 128 ? char(text[i]) : '?';
    return out;
}
std::string DrawnColor(u32 color) {
    char text[16];
    snprintf(text, sizeof text, "#%08X", color);
    return text;
}
