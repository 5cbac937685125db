#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// Returns what the last frame drew, from bottom to top, with a line for each model:
//     left bottom right top content
// `content` is the name of the model's texture ("@" and the number for a file in the archive), the colour if it has no
// texture, or the text in quotes. " a=" follows for an opacity below 255. Models of the world aren't listed.
std::string GetDrawing();
std::vector<std::string> GetDrawnLines();
bool IsDrawn(const std::string& part);              // whether a line contains the text
void RecordDrawing(bool on);                        // off for benchmarks
u32  CountDrawnModels();                            // in the last frame; works without recording

// Used by the recorder and the watcher
struct DrawnFrame {
    std::string lines;
    u32 modelCount = 0;
};
extern DrawnFrame g_drawing;
bool IsDrawingRecorded();
void EndDrawnFrame();
void ClearDrawing();
std::string FormatDrawnRect(f32 left, f32 bottom, f32 right, f32 top);
std::string FormatDrawnText(const char16_t* text, size_t length);
std::string FormatDrawnColor(u32 color);
