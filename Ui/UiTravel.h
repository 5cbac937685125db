#pragma once
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/UiGame.h"

#include <variant>

// Travelling from map to map. UiGame.cpp uses these functions, and shows the screens.

struct UiLastOutpost {
    bool operator==(const UiLastOutpost&) const = default;
};
using UiDestination = std::variant<UiLastOutpost, UiLocation, MsCliKey>;    // MsCliKey: a guild hall

UiDestination UiTravelGetHome(const GcCharacterRecord& character);          // where the character enters the world
UiLocation UiTravelCheckLocation(const UiLocation& location);               // map 0 if characters can't start there
void UiTravelConnect(const UiDestination& destination);                     // through the auth server
void UiTravelTo(const UiDestination& destination, bool mayAsk);             // through the game server

bool UiTravelLoadMap(const MapLoadMsg& load);
void UiTravelUnloadMap();
void UiTravelRememberDistrict();
void UiTravelStoreSummary(u32 map);             // for the character selection; MAP_NONE: the current map
