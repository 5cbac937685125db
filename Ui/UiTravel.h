#pragma once
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/UiGame.h"

#include <variant>

// The steps of a character's way from map to map that have nothing to do with the screens.

struct UiLastOutpost {
    bool operator==(const UiLastOutpost&) const = default;
};
using UiDestination = std::variant<UiLastOutpost, UiLocation, MsCliKey>;    // the last: a guild's hall

UiDestination UiTravelGetHome(const GcCharacterRecord& character);          // where it comes into the world
UiLocation UiTravelCheckLocation(const UiLocation& location);               // map 0 for one in which nobody begins
void UiTravelConnect(const UiDestination& destination);                     // through the auth server
void UiTravelTo(const UiDestination& destination, bool mayAsk);             // through the game server

bool UiTravelLoadMap(const MapLoadMsg& load);
void UiTravelUnloadMap();
void UiTravelRememberDistrict();
void UiTravelStoreSummary(u32 map);             // for the screen of characters; MAP_NONE: the one that it is in
