#include "Net/Conn/GameMsg.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

// The game server: hosts one map.

namespace {

constexpr u32 MAP = 796, MAP_FILE = 266036;
constexpr u32 PLAYER = 1;                       // the client's own player number
constexpr f32 ENTRY_X = 0, ENTRY_Y = 0;

constexpr u32 LEAVE = 9;

}  // namespace

void ServerGameGreet(ServerLink& link) {
    constexpr u32 combatInstance = 1, district = 1, english = 0, playing = 0;
    link.Send(411, PLAYER, MAP, combatInstance, district, english, playing);
    link.Send(371, 0);
    link.Send(407, MAP_FILE, ENTRY_X, ENTRY_Y, 0, 0, 0);
}

void ServerGameAnswer(ServerLink& link, const u32* record) {
    if (record[0] == LEAVE)
        link.Close();
}
