#pragma once
#include "Base/rtl/MapPoint.h"

#include <span>

// The player's requests to the game server. Most are only sent if the server would accept them. The answers arrive as
// events.

// Actions on nearby agents. `call` announces them to other players.
void CharCliSendAgentAction(u32 agent, bool call);          // attack
void CharCliSendAgentAction2(u32 agent, bool call);         // talk
void CharCliSendAgentAction3(u32 agent, bool call);         // pick up
void CharCliSendAgentAction5(u32 agent, bool call);         // use a gadget
void CharCliSendAgentFollow(u32 agent);
void CharCliSendAgentRequest79(u32 agent);                  // not used
void CharCliSendAgentRequest88(u32 agent, u32 value);       // gives it an item
void CharCliSendDropBundle();                               // drops the item that the character carries
void CharCliSendRequest72(u32 agent);                       // an observer's camera follows this agent
void CharCliObservePlayer(u32 player);                      // an observer's camera follows this player
void CharCliSendRequest46();                                // cancels the character's current action

// In a conversation
bool CharCliSendDialogAnswer(u32 answer);                   // returns true if it was sent
bool CharCliSendRequest89(u32 answer);                      // the same for a gadget's question
void CharCliSendRequest66(u32 slot);                        // puts the learnt skill into this slot; ~0: none
void CharCliSendRequest95();                                // captures none of the offered skills
void CharCliSendRequest96(u32 skill);                       // captures this skill

// Trading with vendors. The player gives `given` and gets `received`. If there are no quantities, each item means its
// whole stack. If these return false, nothing was sent and there will be no answer.
constexpr u32 TRADE_MAX_ITEMS = 16;
struct TradeSide {
    u32 gold = 0;
    std::span<const u32> items;
    std::span<const u8> quantities;                         // one for each item, or empty
};
bool CharCliRequestTransaction(u32 kind, const TradeSide& given, const TradeSide& received);
bool CharCliSendTradeQuote(u32 kind, bool isList, const TradeSide& given, const TradeSide& received);
void CharCliSendTradeRequest(u32 kind);                     // cancels the request for a quote
bool CharCliSendGuildRegister(u32 price, const char16_t* name, const char16_t* tag);
bool CharCliSendRequest58(u32 price, u32 service, std::span<const u32> values);     // buys a service for the guild hall
bool CharCliSendRequest59(u32 unused, u32 faction, u32 amount);                     // donates to a faction
struct CapeDesign { u32 words[7]; };
bool CharCliSendRequest62(u32 price, const CapeDesign& design);                     // changes the guild's cape
bool CharCliSendRequest84(u32 kind, const char16_t* name);                          // renames the account

// Heroes and pets
void CharCliRequestHeroAdd(u32 hero);                       // 1 to 37; only in outposts
void CharCliRequestHeroRemove(u32 hero);                    // 38: all heroes
void CharCliMercenarySet(u32 hero, u32 voice);              // makes a hero a copy of the player's character
void CharCliMercenaryClear(u32 hero);
void CharCliSendCommandMode(u32 agent, u32 mode);           // HeroMode
void CharCliSendCommandTarget(u32 agent, u32 target);
void CharCliSendCommandClear(u32 agent);                    // the hero drops the item that it carries
void CharCliSendSlotCommand(u32 agent, u32 slot);           // toggles whether the hero uses the skill automatically
void CharCliSendCompassMarker(u32 agent, const MapPoint& flag);     // the hero goes there; unset: it comes back
void CharCliSendCompassPing(const MapPoint& flag);                  // the same for all heroes

// Announcements to other players. Most of them appear in the chat.
struct CompassStroke { s16 x, y; };                         // in steps of 96 units on the map
void CharCliSendCompassDrawing(u32 stroke, std::span<const CompassStroke> points);  // at most 16 points
void CharCliSendRequest38(u32 agent, u32 buff);             // a buff that the agent maintains
void CharCliSendRequest39(u32 agent, u32 skill);            // an effect
void CharCliSendRequest42(u32 agent, u32 skill);            // a skill
void CharCliSendRequest43(u32 agent, u32 mainItem, u32 offItem);    // the weapons
void CharCliSendRequest40(u32 kind, u32 agent);             // the character's state or target

// The character
void CharCliSendRequest47(u32 buff);                        // ends a buff that the character maintains
void CharCliSendRequest50(u32 item, u32 quantity);          // drops an item on the ground
void CharCliSendRequest53(u32 gold);                        // drops gold
void CharCliEquipItem(u32 item);
void CharCliEquipHero(u32 agent, u32 item);
void CharCliSendRequest56(u32 weaponSet);
void CharCliSendRequest71(u32 agent, u32 profession);       // changes the secondary profession
void CharCliSendRequest85(u32 slot, u32 bag, u32 bagSlot);  // unequips an item
void CharCliSendRequest86(u32 agent, u32 slot, u32 bag, u32 bagSlot);     // unequips an item of a hero
void CharCliSendRequest90(u32 appearance);                  // changes the hair style
void CharCliSendRequest93(u32 title);                       // displays this title
void CharCliSendRequest94();                                // displays no title
void CharCliSendEquipVisibility(u32 value, u32 mask);

// The map and the server
void CharCliSendMapPoint(const MapPoint& point);            // jumps there, in instances for developers
void CharCliSendRequest73(u32 marker);                      // an observer's camera shows this marker
void CharCliSendObserveRequest(u32 isAutomatic);            // whether an observer's camera moves automatically
bool CharCliSendServerPrefs(std::span<const u8> record);    // up to 256 bytes; returns false if there is no character
void CharCliSendVote(const char16_t* name, u32 reason);     // reports a player, for reason 0 to 5
void CharCliSendRequest101(u32 campaign, u32 profession);   // for a new character
