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

// The rows of the buttons' image. Each state of the four flag buttons has a row; CLEAR is the row of the clear button.
enum ButtonRow : u32 { NORMAL, HOVERED, PLACED, PLACED_HOVERED, PLACING, UNAVAILABLE, CLEAR };

ButtonRow GetButtonRow(u32 button, u32 hoveredButton, u32 flagToPlace) {
    if (!CompassIsFlagAvailable(button))
        return UNAVAILABLE;
    if (button == hoveredButton)
        return CompassIsFlagPlaced(button) || button == flagToPlace ? PLACED_HOVERED : HOVERED;
    if (button == flagToPlace)
        return PLACING;
    return CompassIsFlagPlaced(button) ? PLACED : NORMAL;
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

void CompassRemoveFlag(u32 flagOrAll) {
    for (u32 flag = 0; flag < COMPASS_FLAGS; ++flag)
        if ((flagOrAll == flag || flagOrAll == COMPASS_NO_FLAG) && CompassIsFlagPlaced(flag))
            CompassSendFlag(flag, {});
}

bool CompassIsOnRing(FramePoint point, f32 size) {
    const Vec2 offset = point * (1 / size) - Vec2{0.5f, 0.5f};
    return offset.y < 0 && Vec2Length(offset) > 23.f / 64 && Vec2Length(offset) < 31.f / 64;
}

u32 CompassButtonAt(FramePoint point, f32 size) {
    // The start of each button on the ring, as the cosine of its direction from the centre.
    constexpr f32 starts[] = {-0.520667f, -0.251113f, 0.0528229f, 0.337979f, 0.619561f, 0.887481f};
    if (!CompassIsOnRing(point, size))
        return COMPASS_NO_BUTTON;
    const Vec2 offset = point - Vec2{size, size} * 0.5f;
    const f32 cosine = offset.x / Vec2Length(offset);
    for (u32 button = 0; button <= COMPASS_BUTTON_CLEAR; ++button)
        if (cosine > starts[button] && cosine <= starts[button + 1])
            return button != COMPASS_BUTTON_CLEAR || IsAnyFlagPlaced() ? button : COMPASS_NO_BUTTON;
    return COMPASS_NO_BUTTON;
}

void CompassDrawButtons(HFrame frame, UiMaterialSet& materials, f32 size, u32 hoveredButton, u32 flagToPlace) {
    enum ClearState : u32 { CLEAR_NORMAL, CLEAR_HOVERED, CLEAR_UNAVAILABLE };       // columns of the row CLEAR
    constexpr f32 artSize = 256, cell = 64;
    UiMesh clear, ring, buttons;                  // the ring covers the edge of the clear button
    ring.AddRect({0, 0, artSize, artSize});
    auto addButton = [](UiMesh& mesh, Vec2 position, ButtonRow row, u32 column) {
        mesh.AddRect({position.x, position.y, position.x + cell, position.y + cell},
                     MapArtCell(4 * row + column, 4, 8, cell));
    };
    u32 clearState = hoveredButton == COMPASS_BUTTON_CLEAR ? CLEAR_HOVERED : CLEAR_NORMAL;
    if (!IsAnyFlagPlaced())
        clearState = CLEAR_UNAVAILABLE;
    addButton(clear, {165, 14}, CLEAR, clearState);
    for (u32 button = 0; button < COMPASS_BUTTON_CLEAR; ++button)
        addButton(buttons, {53 + 32 * f32(button), -1}, GetButtonRow(button, hoveredButton, flagToPlace), button);
    const UiMeshTransform transform = {Vec2{size, size} * (1 / artSize), {}};
    const HGrMaterial buttonImages = materials.File(COMPASS_FILE_BUTTONS);
    clear.Draw(frame, buttonImages, COMPASS_LAYER, UI_WHITE, transform);
    ring.Draw(frame, materials.File(COMPASS_FILE_BUTTON_RING), COMPASS_LAYER, UI_WHITE, transform);
    buttons.Draw(frame, buttonImages, COMPASS_LAYER, UI_WHITE, transform);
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
