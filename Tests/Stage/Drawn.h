#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// What the last frame drew, from the lowest to the topmost, a line for each model:
//     left bottom right top what
// `what` is the name of its texture ("@" and the number for a file of the archive), the colour of a plain one, or the
// text in quotes; " a=" follows for an opacity below 255. Models of the world have no line.
std::string GetDrawing();
std::vector<std::string> GetDrawnLines();
bool IsDrawn(const std::string& part);              // whether a line contains it
void RecordDrawing(bool on);                        // off for measurements
u32  CountDrawnModels();                            // in the last frame, also without the lines

// For whoever stands at the renderer's door.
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
