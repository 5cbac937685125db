#include "Game/Client/ChCliContext.h"

#include "Game/Client/ChCliObserver.h"
#include "Game/Client/ClientContext.h"

// The first three functions are called when the server hasn't answered a request in time. The request is dropped, so
// these functions make the windows display the last value from the server again.
static void NotifyTitle() {
    const u32 player = CharCliGetOwnPlayer();
    const u32 title = CharCliGetPlayerGroupValue(player);
    NotifyWindows(UI_MSG_PLAYER_TITLE, PlayerValueMsg{player, title});
}

static void NotifyEquipVisibility() {
    constexpr u32 allSlots = ~0u;
    NotifyWindows(UI_MSG_EQUIP_VISIBILITY, EquipVisibilityMsg{allSlots, CharCliGetEquipVisibility()});
}

static void NotifyPartyFlag() {
    const MapPoint partyFlag = CharCliGetMapPosition();
    NotifyWindows(UI_MSG_PARTY_FLAG_SET, partyFlag);
}

CharCliMapState::CharCliMapState()
    : pendingTitle(NotifyTitle), pendingEquipVisibility(NotifyEquipVisibility), pendingPartyFlag(NotifyPartyFlag) {}

CharCliContext::CharCliContext() : observer(std::make_unique<ChCliObserver>()) {}

CharCliContext::~CharCliContext() {
    for (HSound sound : sounds)
        HandleCloseSafe(sound);
    objects.DeleteAll();
}

CharCliContext& CharCliContext::Get() { return ClientContext<CharCliContext, PropCharacterClient>::Get(); }

void CharCliResetCharacter() { static_cast<CharCliCharacterState&>(CharCliContext::Get()) = {}; }

void CharCliReset() {
    constexpr u32 fadeMs = 500;
    CharCliContext& context = CharCliContext::Get();
    static_cast<CharCliMapState&>(context) = {};
    context.observer->Reset();
    for (HSound sound : std::exchange(context.sounds, {})) {
        SndStop(sound, fadeMs);
        HandleCloseSafe(sound);
    }
}
