#include "Ui/Game/Compass/CompassAIControl.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapMarks.h"
#include "Ui/UiPage.h"

namespace {

bool IsAnyFlagPlaced() {
    for (u32 flag = 0; flag < COMPASS_FLAGS; ++flag)
        if (CompassIsFlagPlaced(flag))
            return true;
    return false;
}

// Each look of the four buttons has a row of the picture.
enum ButtonRow : u32 { NORMAL, HOVERED, PLACED, PLACED_HOVERED, PLACING, UNAVAILABLE, CLEAR };

ButtonRow RowOf(u32 button, u32 hovered, u32 placing) {
    if (!CompassIsFlagAvailable(button))
        return UNAVAILABLE;
    if (button == hovered)
        return CompassIsFlagPlaced(button) || button == placing ? PLACED_HOVERED : HOVERED;
    return button == placing ? PLACING : CompassIsFlagPlaced(button) ? PLACED : NORMAL;
}

}  // namespace

bool CompassIsFlagAvailable(u32 flag) {
    return MsCliGetInstanceType() == MS_COMBAT && (flag ? CompassHeroAgentId(flag) != 0 : MapHasCompanions());
}

bool CompassIsFlagPlaced(u32 flag) { return MapGetFlag(flag).IsSet(); }

void CompassSendFlag(u32 flag, const MapPoint& point) {
    if (flag == 0)
        CharCliSendCompassPing(point);
    else if (const u32 hero = flag < COMPASS_FLAGS ? CompassHeroAgentId(flag) : 0)
        CharCliSendCompassMarker(hero, point);
}

void CompassRemoveFlag(u32 removed) {
    for (u32 flag = 0; flag < COMPASS_FLAGS; ++flag)
        if ((removed == flag || removed == COMPASS_NO_FLAG) && CompassIsFlagPlaced(flag))
            CompassSendFlag(flag, {});
}

bool CompassIsOnRing(FramePoint point, f32 size) {
    const Vec2 offset = point * (1 / size) - Vec2{0.5f, 0.5f};
    return offset.y < 0 && Vec2Length(offset) > 23.f / 64 && Vec2Length(offset) < 31.f / 64;
}

u32 CompassButtonAt(FramePoint point, f32 size) {
    // Where each button begins, as the cosine of its direction from the middle.
    constexpr f32 edges[] = {-0.520667f, -0.251113f, 0.0528229f, 0.337979f, 0.619561f, 0.887481f};
    if (!CompassIsOnRing(point, size))
        return COMPASS_NO_BUTTON;
    const Vec2 offset = point - Vec2{size, size} * 0.5f;
    const f32 cosine = offset.x / Vec2Length(offset);
    for (u32 button = 0; button <= COMPASS_BUTTON_CLEAR; ++button)
        if (cosine > edges[button] && cosine <= edges[button + 1])
            return button != COMPASS_BUTTON_CLEAR || IsAnyFlagPlaced() ? button : COMPASS_NO_BUTTON;
    return COMPASS_NO_BUTTON;
}

void CompassDrawButtons(HFrame frame, UiMaterialSet& materials, f32 size, u32 hovered, u32 placing) {
    constexpr f32 artSize = 256, cell = 64;
    UiMesh clear, ring, buttons;                  // the ring's edge lies over the button that clears
    ring.AddRect({0, 0, artSize, artSize});
    auto add = [](UiMesh& mesh, Vec2 at, ButtonRow row, u32 column) {
        mesh.AddRect({at.x, at.y, at.x + cell, at.y + cell}, MapArtCell(4 * row + column, 4, 8, cell));
    };
    add(clear, {165, 14}, CLEAR, !IsAnyFlagPlaced() ? 2 : hovered == COMPASS_BUTTON_CLEAR);
    for (u32 button = 0; button < COMPASS_BUTTON_CLEAR; ++button)
        add(buttons, {53 + 32 * f32(button), -1}, RowOf(button, hovered, placing), button);
    const UiMeshTransform place = {Vec2{size, size} * (1 / artSize), {}};
    const HGrMaterial faces = materials.File(COMPASS_FILE_BUTTONS);
    clear.Draw(frame, faces, COMPASS_LAYER, UI_WHITE, place);
    ring.Draw(frame, materials.File(COMPASS_FILE_BUTTON_RING), COMPASS_LAYER, UI_WHITE, place);
    buttons.Draw(frame, faces, COMPASS_LAYER, UI_WHITE, place);
}

const char16_t* CompassGetButtonTip(u32 button) {
    enum : u32 { SEND_HEROES = 50495, SEND_HERO = 50496, PLACED_ALREADY = 51741, SEND_PARTY = 51766 };
    if (button == COMPASS_BUTTON_CLEAR)
        return TextEncodeId(UI_TEXT_CANCEL);
    if (button == COMPASS_NO_BUTTON || !CompassIsFlagAvailable(button))
        return nullptr;
    if (CompassIsFlagPlaced(button))
        return TextEncodeId(PLACED_ALREADY);
    if (button == 0)
        return TextEncodeId(PyCliIsLeader() ? SEND_PARTY : SEND_HEROES);
    return TextEncodeIdArgs(SEND_HERO, {{TextCoded1, CharCliGetAgentName(CompassHeroAgentId(button))}});
}
