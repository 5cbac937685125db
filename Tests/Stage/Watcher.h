#pragma once
#include "Tests/Stage/Stage.h"

#include <map>

// For the game's screens, the stage uses the real renderer, and a watcher records what is drawn. Pixels are only drawn
// for screenshots, because they take a hundred times as long as everything else.

// Runs frames until everything has loaded, and saves them with SaveImage. Returns the pixels, 0xAARRGGBB, top row
// first.
std::vector<u32> StageSaveScreenshot(Stage& stage, const std::string& name);
std::vector<u32> StageSaveNextFrame(Stage& stage, const std::string& name);    // of the next frame, without waiting

// Draws the pixels of every frame from now on, for benchmarks.
void StageEnableRendering(bool on);

// The stage's screen offers 1024 x 768 and 1280 x 1024 as full screen. If this is false, these modes don't work.
extern bool g_stageHasFullScreen;

// Returns the number of open handles for each type.
std::map<std::string, s32> StageCountHandles();
