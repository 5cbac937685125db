#include "Ui/UiScreen.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/Param.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Image/ImgMem.h"
#include "Engine/Map/Map.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Text/Text.h"
#include "Game/Client/CommCli.h"

#include <algorithm>
#include <bitset>

namespace {

constexpr u32 MAP_DETAILS[] = {MAP_DETAIL_REFLECTIONS, MAP_DETAIL_TERRAIN};
constexpr u32 BEST_QUALITY = 3;                   // for the map's details and for shadows

// The pending screenshot, and the settings to restore after it.
struct ScreenshotState {
    bool isArmed = false, hidesUi = false;
    u32  mapDetails[2] = {}, shadows = 0, textureDetail = 0;
};
ScreenshotState s_screenshot;

void SetTextureDetail(u32 detail) {
    for (u32 profile : {GR_PROFILE_FULL_SCREEN, GR_PROFILE_WINDOWED})
        GrDevSetProfileSetting(nullptr, profile, GR_SETTING_TEXTURE_DETAIL, detail);
}

void ShowUi(bool show) {
    FrameShowUi(show);
    show ? AgentViewShowAll() : AgentViewHideAll();
}

}  // namespace

// Prepares a screenshot: hides the interface if requested, and sets the best quality. UiScreenTake saves the next
// frame.
void UiScreenArm(bool withInterface) {
    if (s_screenshot.isArmed)
        return;
    s_screenshot.isArmed = true;
    s_screenshot.hidesUi = !withInterface;
    s_screenshot.shadows = AgentViewGetShadowPref();
    s_screenshot.textureDetail = GrDevGetSetting(nullptr, GR_SETTING_TEXTURE_DETAIL);
    if (s_screenshot.hidesUi)
        ShowUi(false);
    FrameShowCursor(false);
    ModelSuppressImpostors(true);
    for (u32 i = 0; i < std::size(MAP_DETAILS); ++i) {
        s_screenshot.mapDetails[i] = MapGetDetailSetting(MAP_DETAILS[i]);
        MapSetDetailSetting(MAP_DETAILS[i], BEST_QUALITY);
    }
    MapApplyTerrainPrefs();
    AgentViewSetShadowPref(std::max(s_screenshot.shadows, BEST_QUALITY));
    constexpr u32 fullTextureSize = 0;            // other values leave out the largest sizes of each texture
    SetTextureDetail(fullTextureSize);
}

// Saves the screenshot, reports the result in the chat and restores the settings.
void UiScreenTake() {
    enum : u32 { TEXT_SAVED = 1862, TEXT_FAILED = 1863 };
    ASSERT(s_screenshot.isArmed);
    char16_t path[OsPathMax];
    if (UiScreenMakePath(path) && UiScreenSave(path))
        CommCliPostText(CHAT_NOTICE, TextEncodeIdArgs(TEXT_SAVED, {{TextStr1, OsPathForDisplay(path).c_str()}}));
    else
        CommCliPostText(CHAT_NOTICE, TextEncodeId(TEXT_FAILED));

    if (s_screenshot.hidesUi)
        ShowUi(true);
    FrameShowCursor(true);
    ModelSuppressImpostors(false);
    for (u32 i = 0; i < std::size(MAP_DETAILS); ++i)
        MapSetDetailSetting(MAP_DETAILS[i], s_screenshot.mapDetails[i]);
    MapApplyTerrainPrefs();
    AgentViewSetShadowPref(s_screenshot.shadows);
    SetTextureDetail(s_screenshot.textureDetail);
    s_screenshot = {};
}

constexpr u32 END_NUMBER = 1000;                  // the numbers of screenshots have three digits

// Returns the number after the highest one in the folder. If that is 999, returns the lowest free number, or END_NUMBER
// if there is none.
static u32 ChooseScreenshotNumber(const char16_t* folder) {
    constexpr u32 digitCount = 3;
    char16_t pattern[OsPathMax];
    PathJoin(pattern, folder, u"tv???.???", OsPathMax);
    std::vector<PathFindEntry> screenshots;
    PathFindFiles(screenshots, pattern, PathFindFile);

    std::bitset<END_NUMBER> used;
    u32 next = 1;
    for (const PathFindEntry& screenshot : screenshots) {
        const char16_t* digits = OsPathFindExtension(screenshot.path) - digitCount;
        const u32 number = StrParseUintW(digits);
        if (number >= END_NUMBER)
            continue;
        used.set(number);
        next = std::max(next, number + 1);
    }
    if (next < END_NUMBER)
        return next;
    u32 lowestFree = 1;
    while (lowestFree < END_NUMBER && used[lowestFree])
        ++lowestFree;
    return lowestFree;
}

// Creates the folder for screenshots if necessary. Returns false if that fails, or if all numbers are in use.
bool UiScreenMakePath(char16_t (&path)[OsPathMax]) {
    char16_t documents[OsPathMax], folder[OsPathMax];
    InGetDocumentsFolder(documents, OsPathMax);
    PathJoin(folder, documents, u"Screens", OsPathMax);
    if (const u32 error = OsCreateDirectoryPath(folder, OsPathWithParents)) {
        LogPrintf(LOG_DEBUG, "PathCreateDirectory() failed: %u", error);
        return false;
    }
    const u32 next = ChooseScreenshotNumber(folder);
    PathJoin(path, folder, StrFormatW(u"tv%03u.jpg", next).c_str(), OsPathMax);
    return next < END_NUMBER;
}

// The pixels of an image without mipmaps.
using ImgPixels = std::unique_ptr<u8*, decltype(&MemFree)>;
static ImgPixels AllocatePixels(ImgFormat format, const ImgSize& size) {
    return {ImgMemAlloc(format, size, 1, nullptr), MemFree};
}

// Saves a JPEG file. If that fails, or if the command line asks for bitmaps, saves a bitmap and changes the extension
// in `path`.
bool UiScreenSave(char16_t (&path)[OsPathMax]) {
    const ImgSize size = {GrDevGetSetting(nullptr, GR_SETTING_WIDTH), GrDevGetSetting(nullptr, GR_SETTING_HEIGHT)};
    if (!size.width || !size.height)
        return false;
    const ImgPixels pixels = AllocatePixels(IMG_ARGB_8888, size);
    if (!GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, size, pixels.get()))
        return false;

    constexpr ImgFormat withoutAlpha = IMG_XRGB_8888;             // the same pixels, but the alpha channel is ignored
    if (!ParamGetFlag(ParamBmp) && GrImageSaveFile(path, pixels.get(), nullptr, withoutAlpha, size, 1))
        return true;
    PathSetExt(path, path, u".bmp", OsPathMax);
    const ImgPixels bitmap = AllocatePixels(IMG_RGB_888, size);   // bitmap files have three channels
    GrImageBlt(bitmap.get(), nullptr, IMG_RGB_888, pixels.get(), nullptr, withoutAlpha, size, 1, 0);
    return GrImageSaveFile(path, bitmap.get(), nullptr, IMG_RGB_888, size, 1);
}
