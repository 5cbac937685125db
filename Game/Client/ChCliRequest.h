#pragma once
#include "Base/rtl/MapPoint.h"

#include <span>

// Requests of the player to the game server. They do nothing without a connection, or if the server would refuse them.
// The answers arrive as events.

// Actions on nearby agents. `call` announces them to others.
void CharCliSendAgentAction(u32 agent, bool call);          // attack
void CharCliSendAgentAction2(u32 agent, bool call);         // talk
void CharCliSendAgentAction3(u32 agent, bool call);         // pick up
void CharCliSendAgentAction5(u32 agent, bool call);         // use a gadget
void CharCliSendAgentFollow(u32 agent);
void CharCliSendAgentRequest79(u32 agent);
void CharCliSendAgentRequest88(u32 agent, u32 value);       // gives it an item
void CharCliSendDropBundle();                               // what the character carries in its hands
void CharCliSendRequest72(u32 agent);                       // points the camera at this agent
void CharCliObservePlayer(u32 player);                      // points the camera at this player
void CharCliSendRequest46();                                // stops the character's current action

// In a conversation
bool CharCliSendDialogAnswer(u32 answer);                   // returns whether it was sent
bool CharCliSendRequest89(u32 answer);                      // the same for a gadget
void CharCliSendRequest66(u32 slot);                        // the slot for a learnt skill, ~0: none
void CharCliSendRequest95();                                // captures no skill
void CharCliSendRequest96(u32 skill);                       // captures this skill

// Trading with vendors. Without quantities, the whole stack of each item is used. Return false if nothing was sent;
// then there will be no answer.
constexpr u32 TRADE_MAX_ITEMS = 16;
struct TradeSide {
    u32 gold = 0;
    std::span<const u32> items;
    std::span<const u8> quantities;                         // one for each item, or empty
};
bool CharCliRequestTransaction(u32 kind, const TradeSide& given, const TradeSide& asked);
bool CharCliSendTradeQuote(u32 kind, bool isList, const TradeSide& given, const TradeSide& asked);
void CharCliSendTradeRequest(u32 kind);                     // cancels the request for a quote
bool CharCliSendGuildRegister(u32 price, const char16_t* name, const char16_t* tag);
bool CharCliSendRequest58(u32 price, u32 service, std::span<const u32> values);     // a service for the guild hall
bool CharCliSendRequest59(u32 value, u32 faction, u32 amount);                      // donates to a faction
struct CapeDesign { u32 words[7]; };
bool CharCliSendRequest62(u32 price, const CapeDesign& design);                     // a new cape for the guild
bool CharCliSendRequest84(u32 kind, const char16_t* name);                          // renames the account

// Heroes and pets
void CharCliRequestHeroAdd(u32 hero);                       // 1 to 37; only in outposts
void CharCliRequestHeroRemove(u32 hero);                    // 38: all of them
void CharCliMercenarySet(u32 hero, u32 voice);              // a copy of the player's character
void CharCliMercenaryClear(u32 hero);
void CharCliSendCommandMode(u32 agent, u32 mode);           // HeroMode
void CharCliSendCommandTarget(u32 agent, u32 target);
void CharCliSendCommandClear(u32 agent);                    // drops the item that it carries
void CharCliSendSlotCommand(u32 agent, u32 slot);           // toggles whether it uses that skill by itself
void CharCliSendCompassMarker(u32 agent, const MapPoint& flag);     // goes there; an unset point: comes back
void CharCliSendCompassPing(const MapPoint& flag);                  // the same for all of them

// Announcements to others
struct CompassStroke { s16 x, y; };                         // in units of 96 on the map
void CharCliSendCompassDrawing(u32 stroke, std::span<const CompassStroke> points);  // at most 16
void CharCliSendRequest38(u32 agent, u32 buff);             // a buff, in the chat
void CharCliSendRequest39(u32 agent, u32 skill);            // an effect, in the chat
void CharCliSendRequest42(u32 agent, u32 skill);            // a skill, in the chat
void CharCliSendRequest43(u32 agent, u32 mainItem, u32 offItem);    // the weapons, in the chat
void CharCliSendRequest40(u32 kind, u32 agent);             // the character's state or the target, in the chat

// The character
void CharCliSendRequest47(u32 buff);                        // ends an effect that the character maintains
void CharCliSendRequest50(u32 item, u32 quantity);          // drops it on the ground
void CharCliSendRequest53(u32 gold);                        // drops gold
void CharCliEquipItem(u32 item);
void CharCliEquipHero(u32 agent, u32 item);
void CharCliSendRequest56(u32 weaponSet);
void CharCliSendRequest71(u32 agent, u32 profession);       // changes the secondary profession
void CharCliSendRequest85(u32 slot, u32 bag, u32 bagSlot);  // unequips an item
void CharCliSendRequest86(u32 agent, u32 slot, u32 bag, u32 bagSlot);     // unequips an item of a hero
void CharCliSendRequest90(u32 appearance);                  // changes the hair style
void CharCliSendRequest93(u32 title);                       // the title to display
void CharCliSendRequest94();                                // displays no title
void CharCliSendEquipVisibility(u32 value, u32 mask);

// The map and the server
void CharCliSendMapPoint(const MapPoint& point);            // walks there by itself
void CharCliSendRequest73(u32 marker);                      // points an observer's camera at a marker
void CharCliSendObserveRequest(u32 value);                  // whether an observer's camera moves by itself
bool CharCliSendServerPrefs(std::span<const u8> record);    // at most 256 bytes; false: there is no character yet
void CharCliSendVote(const char16_t* name, u32 choice);     // 0 to 5
void CharCliSendRequest101(u32 first, u32 second);          // campaign and profession of a new character
