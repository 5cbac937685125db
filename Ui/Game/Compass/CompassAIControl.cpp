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

constexpr f32 RING_SIDE = 256, BUTTON_SIDE = 64;  // of the images, in texels

// Adds the image of a button to the mesh. `position` is its lower left corner in the ring's image.
void AddButton(UiMesh& mesh, Vec2 position, ButtonRow row, u32 column) {
    constexpr u32 columnCount = 4, rowCount = 8;
    const Rect cell = MapArtCell(columnCount * row + column, columnCount, rowCount, BUTTON_SIDE);
    mesh.AddRect({position.x, position.y, position.x + BUTTON_SIDE, position.y + BUTTON_SIDE}, cell);
}

// Returns the column of the clear button's image.
u32 GetClearColumn(bool isHovered) {
    enum : u32 { CLEAR_NORMAL, CLEAR_HOVERED, CLEAR_UNAVAILABLE };
    if (!IsAnyFlagPlaced())
        return CLEAR_UNAVAILABLE;
    return isHovered ? CLEAR_HOVERED : CLEAR_NORMAL;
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

// The ring is the lower half of a circle. Both radii are relative to the side of the square around it.
bool CompassIsOnRing(FramePoint point, f32 size) {
    constexpr f32 innerRadius = 23.f / 64, outerRadius = 31.f / 64;
    const Vec2 offset = point * (1 / size) - Vec2{0.5f, 0.5f};
    const f32 distance = Vec2Length(offset);
    return offset.y < 0 && distance > innerRadius && distance < outerRadius;
}

u32 CompassButtonAt(FramePoint point, f32 size) {
    // The buttons follow the ring from left to right. These are the cosines of the angles at which the first button
    // begins and each button ends: about 121, 105, 87, 70, 52 and 27 degrees. An angle of 0 points to the right.
    constexpr f32 limits[] = {-0.520667f, -0.251113f, 0.0528229f, 0.337979f, 0.619561f, 0.887481f};
    if (!CompassIsOnRing(point, size))
        return COMPASS_NO_BUTTON;
    const Vec2 offset = point - Vec2{size, size} * 0.5f;
    const f32 cosine = offset.x / Vec2Length(offset);
    u32 found = COMPASS_NO_BUTTON;
    for (u32 button = 0; button <= COMPASS_BUTTON_CLEAR; ++button)
        if (cosine > limits[button] && cosine <= limits[button + 1])
            found = button;
    // Without flags, there is nothing to clear.
    if (found == COMPASS_BUTTON_CLEAR && !IsAnyFlagPlaced())
        return COMPASS_NO_BUTTON;
    return found;
}

void CompassDrawButtons(HFrame frame, UiMaterialSet& materials, f32 size, u32 hoveredButton, u32 flagToPlace) {
    // Positions of the buttons in the ring's image
    constexpr Vec2 clearPosition = {165, 14}, firstPosition = {53, -1};
    constexpr f32 buttonDistance = 32;
    UiMesh clear, ring, buttons;                  // the ring covers the edge of the clear button
    const u32 clearColumn = GetClearColumn(hoveredButton == COMPASS_BUTTON_CLEAR);
    AddButton(clear, clearPosition, CLEAR, clearColumn);
    ring.AddRect({0, 0, RING_SIDE, RING_SIDE});
    for (u32 button = 0; button < COMPASS_BUTTON_CLEAR; ++button) {
        const Vec2 position = {firstPosition.x + buttonDistance * f32(button), firstPosition.y};
        const ButtonRow row = GetButtonRow(button, hoveredButton, flagToPlace);
        const u32 column = button;
        AddButton(buttons, position, row, column);
    }
    const UiMeshTransform transform = {Vec2{size, size} * (1 / RING_SIDE), {}};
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
    return TextEncodeIdArgs(SEND_HERO, {{TextEncoded1, CharCliGetAgentName(CompassHeroAgentId(button))}});
}
