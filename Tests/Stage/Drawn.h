#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// Returns what the last frame drew, from bottom to top, with a line for each model:
//     left bottom right top what
// `what` is the name of its texture ("@" and the number for a file in the archive), the colour if it has no texture, or
// the text in quotes. " a=" follows for an opacity below 255. Models of the world aren't listed.
std::string GetDrawing();
std::vector<std::string> GetDrawnLines();
bool IsDrawn(const std::string& part);              // whether a line contains the text
void RecordDrawing(bool on);                        // off for benchmarks
u32  CountDrawnModels();                            // in the last frame; works without recording

// For the recorder and the watcher.
struct DrawnFrame {
    std::string lines;
    u32 models = 0;
};
extern DrawnFrame g_drawing;
bool IsDrawingRecorded();
void DrawnEndFrame();
void ClearDrawing();
std::string DrawnNumbers(f32 a, f32 b, f32 c, f32 d);
std::string DrawnText(const char16_t* text, size_t count);
std::string DrawnColor(u32 color);
