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
constexpr u32 BEST = 3;                           // of the map's details and of shadows

struct Armed {
    bool is = false, hidesUi = false;
    u32  mapDetails[2] = {}, shadows = 0, textureDetail = 0;
};
Armed s_armed;

void SetTextureDetail(u32 detail) {
    for (u32 profile : {GR_PROFILE_FULL_SCREEN, GR_PROFILE_WINDOWED})
        GrDevSetProfileSetting(nullptr, profile, GR_SETTING_TEXTURE_DETAIL, detail);
}

void ShowUi(bool show) {
    FrameShowUi(show);
    show ? AgentViewShowAll() : AgentViewHideAll();
}

}  // namespace

void UiScreenArm(bool withInterface) {
    if (s_armed.is)
        return;
    s_armed = {true, !withInterface, {}, AgentViewGetShadowPref(), GrDevGetSetting(nullptr, GR_SETTING_TEXTURE_DETAIL)};
    if (s_armed.hidesUi)
        ShowUi(false);
    FrameShowCursor(false);
    ModelSuppressImpostors(true);
    for (u32 i = 0; i < std::size(MAP_DETAILS); ++i) {
        s_armed.mapDetails[i] = MapGetDetailSetting(MAP_DETAILS[i]);
        MapSetDetailSetting(MAP_DETAILS[i], BEST);
    }
    MapApplyTerrainPrefs();
    AgentViewSetShadowPref(std::max(s_armed.shadows, BEST));
    SetTextureDetail(0);
}

void UiScreenTake() {
    enum : u32 { SAVED = 1862, NO_ROOM = 1863 };
    constexpr u32 channel = 10;
    ASSERT(s_armed.is);
    char16_t path[OsPathMax];
    if (UiScreenMakePath(path) && UiScreenSave(path))
        CommCliPostText(channel, TextEncodeIdArgs(SAVED, {{TextStr1, OsPathForDisplay(path).c_str()}}));
    else
        CommCliPostText(channel, TextEncodeId(NO_ROOM));

    if (s_armed.hidesUi)
        ShowUi(true);
    FrameShowCursor(true);
    ModelSuppressImpostors(false);
    for (u32 i = 0; i < std::size(MAP_DETAILS); ++i)
        MapSetDetailSetting(MAP_DETAILS[i], s_armed.mapDetails[i]);
    MapApplyTerrainPrefs();
    AgentViewSetShadowPref(s_armed.shadows);
    SetTextureDetail(s_armed.textureDetail);
    s_armed = {};
}

// Behind the last one; when that was the last number, the lowest one that is free.
bool UiScreenMakePath(char16_t (&path)[OsPathMax]) {
    constexpr u32 end = 1000, digits = 3;
    char16_t documents[OsPathMax], folder[OsPathMax], pattern[OsPathMax];
    InGetDocumentsFolder(documents, OsPathMax);
    PathJoin(folder, documents, u"Screens", OsPathMax);
    if (const u32 error = OsCreateDirectoryPath(folder, OsPathWithParents)) {
        LogPrintf(LOG_DEBUG, "PathCreateDirectory() failed: %u", error);
        return false;
    }
    PathJoin(pattern, folder, u"tv???.???", OsPathMax);
    std::vector<PathFindEntry> shots;
    PathFindFiles(shots, pattern, PathFindFile);
    std::bitset<end> used;
    u32 next = 1;
    for (const PathFindEntry& shot : shots) {
        const u32 number = StrParseUintW(OsPathFindExtension(shot.path) - digits);
        if (number >= end)
            continue;
        used.set(number);
        next = std::max(next, number + 1);
    }
    if (next == end)
        for (next = 1; next < end && used[next];)
            ++next;
    PathJoin(path, folder, StrFormatW(u"tv%03u.jpg", next).c_str(), OsPathMax);
    return next < end;
}

bool UiScreenSave(char16_t (&path)[OsPathMax]) {
    const ImgSize size = {GrDevGetSetting(nullptr, GR_SETTING_WIDTH), GrDevGetSetting(nullptr, GR_SETTING_HEIGHT)};
    if (!size.width || !size.height)
        return false;
    const std::unique_ptr<u8*, decltype(&MemFree)> picture(ImgMemAlloc(IMG_ARGB_8888, size, 1, nullptr), MemFree);
    if (!GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, size, picture.get()))
        return false;
    if (!ParamGetFlag(ParamBmp) && GrImageSaveFile(path, picture.get(), nullptr, IMG_XRGB_8888, size, 1))
        return true;
    PathSetExt(path, path, u".bmp", OsPathMax);
    const std::unique_ptr<u8*, decltype(&MemFree)> bitmap(ImgMemAlloc(IMG_RGB_888, size, 1, nullptr), MemFree);
    GrImageBlt(bitmap.get(), nullptr, IMG_RGB_888, picture.get(), nullptr, IMG_XRGB_8888, size, 1, 0);
    return GrImageSaveFile(path, bitmap.get(), nullptr, IMG_RGB_888, size, 1);
}
