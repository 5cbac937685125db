#include "Tests/Stage/Drawn.h"

#include "Base/rtl/Str.h"

#include <cmath>
#include <utility>

DrawnFrame g_drawing;
static DrawnFrame s_finishedFrame;
static bool s_isRecording = true;

std::string GetDrawing() { return s_finishedFrame.lines; }
std::vector<std::string> GetDrawnLines() {
    std::vector<std::string> lines;
    for (size_t start = 0, end; (end = s_finishedFrame.lines.find('\n', start)) != std::string::npos; start = end + 1)
        lines.push_back(s_finishedFrame.lines.substr(start, end - start));
    return lines;
}
bool IsDrawn(const std::string& part) { return s_finishedFrame.lines.find(part) != std::string::npos; }
void RecordDrawing(bool on) { s_isRecording = on; }
u32  CountDrawnModels() { return s_finishedFrame.modelCount; }

bool IsDrawingRecorded() { return s_isRecording; }
void EndDrawnFrame() { s_finishedFrame = std::exchange(g_drawing, {}); }
void ClearDrawing() { s_finishedFrame = g_drawing = {}; }

// Rounds to two decimals. Values near 0 become 0, so that no "-0" appears.
static std::string FormatNumber(f32 value) {
    char text[32];
    snprintf(text, sizeof text, "%.4g", double(std::fabs(value) < 0.005f ? 0 : std::round(value * 100) / 100));
    return text;
}
std::string FormatDrawnRect(f32 left, f32 bottom, f32 right, f32 top) {
    return FormatNumber(left) + " " + FormatNumber(bottom) + " " + FormatNumber(right) + " " + FormatNumber(top);
}
std::string FormatDrawnText(const char16_t* text, size_t length) {
    std::string ascii;
    for (size_t i = 0; i < length && text[i]; ++i)
        ascii += text[i] < 128 ? char(text[i]) : '?';
    return ascii;
}
std::string FormatDrawnColor(u32 color) {
    char text[16];
    snprintf(text, sizeof text, "#%08X", color);
    return text;
}
