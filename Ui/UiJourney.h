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

UiDestination UiJourneyGetHome(const GcCharacterRecord& character);         // where it comes into the world
UiLocation UiJourneyCheck(const UiLocation& location);                      // map 0 for one in which nobody begins
void UiJourneyConnect(const UiDestination& destination);                    // through the auth server
void UiJourneyTravel(const UiDestination& destination, bool mayAsk);        // through the game server

bool UiJourneyLoadMap(const MapLoadMsg& load);
void UiJourneyUnloadMap();
void UiJourneyRememberDistrict();
void UiJourneyStoreSummary(u32 map);            // for the screen of characters; MAP_NONE: the one that it is in
