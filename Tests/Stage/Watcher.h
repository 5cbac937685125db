#pragma once
#include "Tests/Stage/Stage.h"

#include <map>

// The stage of the game's own screens has the real renderer, and a watcher at its door who writes down what is drawn.
// Pixels are only made when a test wants a picture, for they take a hundred times as long as the rest.

// Runs frames until everything has loaded, and writes "pictures/NAME.png" beside the test program. Returns the pixels,
// 0xAARRGGBB, top row first.
std::vector<u32> StageSaveScreenshot(Stage& stage, const std::string& name);
std::vector<u32> StageSaveNextFrame(Stage& stage, const std::string& name);    // of the next frame, as things are

// From now on each frame is drawn, for measurements.
void StageEnableRendering(bool on);

// The stage's screen offers 1024 x 768 and 1280 x 1024 as full screen. Without this such a mode doesn't work.
extern bool g_stageHasFullScreen;

// How many handles are open, by the name of their type.
std::map<std::string, s32> StageHandles();
