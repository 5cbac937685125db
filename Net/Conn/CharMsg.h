#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about the character and its companions. To send one, call it like a function, with its
// fields as arguments.

inline constexpr GameOut<REQUEST_LOWER_ATTRIBUTE, MsgWord, u32, u32> CharMsgSend14;
inline constexpr GameOut<REQUEST_RAISE_ATTRIBUTE, MsgWord, u32, u32> CharMsgSend15;
inline constexpr GameOut<REQUEST_SET_ALL_ATTRIBUTES, MsgWord, MsgTruncatedList<u32, 16>, MsgTruncatedList<u32, 16>>
    CharMsgSend16;
inline constexpr GameOut<REQUEST_ABANDON_QUEST, u32> CharMsgSend18;
inline constexpr GameOut<REQUEST_QUEST_TEXTS, u32> CharMsgSend19;
inline constexpr GameOut<REQUEST_CLEAR_CURRENT_QUEST> CharMsgSend20;
// The second field is 1 if the quest's position is unknown.
inline constexpr GameOut<REQUEST_SET_CURRENT_QUEST, u32, u8> CharMsgSend22;
inline constexpr GameOut<REQUEST_HERO_MODE, MsgWord, u32> CharMsgSend23;    // a HeroMode
inline constexpr GameOut<REQUEST_HERO_TARGET, MsgWord, MsgWord> CharMsgSend24;
inline constexpr GameOut<REQUEST_DROP_HERO_BUNDLE, MsgWord> CharMsgSend25;    // a hero drops what it carries
inline constexpr GameOut<27, u32> CharMsgSend27;
// Toggle whether a hero uses a skill by itself.
inline constexpr GameOut<REQUEST_TOGGLE_HERO_SKILL, MsgWord, u32> CharMsgSend28;
inline constexpr GameOut<REQUEST_HERO_FLAG, MsgWord, MsgPoint32> CharMsgSend30;    // send a hero to a flag
inline constexpr GameOut<REQUEST_PARTY_FLAG, MsgPoint32> CharMsgSend31;    // send all heroes to a flag
inline constexpr GameOut<REQUEST_USE_HERO_SKILL, MsgWord, u32, u32, MsgWord> CharMsgSend32;
inline constexpr GameOut<REQUEST_CANCEL_HERO_SKILL, MsgWord, u32, u32> CharMsgSend33;
inline constexpr GameOut<REQUEST_ADD_HERO, u16> CharMsgSend35;
inline constexpr GameOut<REQUEST_REMOVE_HERO, u16> CharMsgSend36;
inline constexpr GameOut<REQUEST_GUIDED_CAMERA, u8> CharMsgSend37;    // whether an observer's camera moves by itself
inline constexpr GameOut<REQUEST_ANNOUNCE_UPKEEP, MsgWord, u32> CharMsgSend38;
inline constexpr GameOut<REQUEST_ANNOUNCE_EFFECT, MsgWord, u32> CharMsgSend39;
inline constexpr GameOut<REQUEST_ANNOUNCE_AGENT, u8, MsgWord> CharMsgSend40;    // as a target, or its state
inline constexpr GameOut<REQUEST_ANNOUNCE_SKILL, MsgWord, u32> CharMsgSend42;
inline constexpr GameOut<REQUEST_ANNOUNCE_WEAPONS, MsgWord, u32, u32> CharMsgSend43;
inline constexpr GameOut<REQUEST_ATTACK, MsgWord, u8> CharMsgSend44;
inline constexpr GameOut<REQUEST_ATTACK_WITH_SKILL, MsgWord, u32, u32, u8> CharMsgSend45;
inline constexpr GameOut<REQUEST_CANCEL> CharMsgSend46;             // cancel the character's current action
inline constexpr GameOut<REQUEST_END_UPKEEP, u32> CharMsgSend47;
inline constexpr GameOut<48, u32> CharMsgSend48;
inline constexpr GameOut<REQUEST_DRAWING, u32, MsgList<u32, 16>> CharMsgSend49;    // draw on the compass
inline constexpr GameOut<REQUEST_DROP_ITEM, u32, u8> CharMsgSend50;
inline constexpr GameOut<REQUEST_DROP_BUNDLE> CharMsgSend52;        // drop what the character carries in its hands
inline constexpr GameOut<REQUEST_DROP_GOLD, u32> CharMsgSend53;
inline constexpr GameOut<REQUEST_EQUIP, u32> CharMsgSend54;
inline constexpr GameOut<REQUEST_EQUIP_HERO, MsgWord, u32> CharMsgSend55;
inline constexpr GameOut<REQUEST_WEAPON_SET, u8> CharMsgSend56;
inline constexpr GameOut<REQUEST_FOLLOW, MsgWord> CharMsgSend57;
inline constexpr GameOut<REQUEST_BUY_HALL_SERVICE, u32, u8, MsgList<u32, 4>> CharMsgSend58;
inline constexpr GameOut<REQUEST_DONATE_TO_FACTION, u32, u8, u32> CharMsgSend59;
inline constexpr GameOut<REQUEST_FOUND_GUILD, u32, MsgText<32>, MsgText<6>> CharMsgSend60;
inline constexpr GameOut<61, u32, MsgList<u32, 4>> CharMsgSend61;
inline constexpr GameOut<REQUEST_CHANGE_CAPE, u32, u8, u8, u8, u8, u8, u16, u8> CharMsgSend62;
inline constexpr GameOut<REQUEST_TALK, MsgWord, u8> CharMsgSend63;
inline constexpr GameOut<64, u32, MsgList<u32, 4>> CharMsgSend64;
inline constexpr GameOut<REQUEST_ANSWER, u32> CharMsgSend65;        // answer in a conversation
inline constexpr GameOut<REQUEST_PLACE_SKILL, u32> CharMsgSend66;    // the slot for a new skill
// The first point is the current position. The second one is the direction, and its `plane` is an AG_FACING_ constant.
inline constexpr GameOut<REQUEST_WALK_DIRECTION, MsgPoint32, MsgPoint32> CharMsgSend67;
inline constexpr GameOut<REQUEST_WALK, MsgPoint32> CharMsgSend68;
inline constexpr GameOut<REQUEST_PICK_UP, MsgWord, u8> CharMsgSend69;
inline constexpr GameOut<REQUEST_TURN, MsgFloatBits, MsgFloatBits> CharMsgSend70;
inline constexpr GameOut<REQUEST_SET_SECONDARY_PROFESSION, MsgWord, u8> CharMsgSend71;
// An observer's camera follows an agent or a player, or shows a marker.
inline constexpr GameOut<REQUEST_WATCH_AGENT, MsgWord> CharMsgSend72;
inline constexpr GameOut<REQUEST_WATCH_MARKER, u8> CharMsgSend73;
inline constexpr GameOut<REQUEST_WATCH_PLAYER, u32> CharMsgSend74;
inline constexpr GameOut<REQUEST_STORE_PREFERENCES, MsgList<u8, 256>> CharMsgSend75;
inline constexpr GameOut<REQUEST_USE_SKILL, u32, u32, MsgWord, u8> CharMsgSend76;
inline constexpr GameOut<REQUEST_STOP, MsgPoint32> CharMsgSend77;    // where the character has stopped
inline constexpr GameOut<REQUEST_TELEPORT, MsgPoint32> CharMsgSend78;    // only in instances for developers
inline constexpr GameOut<79, MsgWord> CharMsgSend79;
// Buy from a vendor or sell to one.
inline constexpr GameOut<REQUEST_VENDOR_DEAL, u8, u32, MsgList<u32, 16>, u32, MsgList<u32, 16>> CharMsgTrade;
inline constexpr GameOut<REQUEST_CANCEL_QUOTE, u8> CharMsgSend81;
inline constexpr GameOut<REQUEST_QUOTE, u8, u8, u32, MsgList<u32, 16>, u32, MsgList<u32, 16>> CharMsgSend82;
// Like REQUEST_VENDOR_DEAL, but with a quantity for each item.
inline constexpr GameOut<REQUEST_VENDOR_DEAL_QUANTITIES, u8, u32, MsgList<u32, 16>, MsgList<u8, 16>, u32,
                         MsgList<u32, 16>, MsgList<u8, 16>> CharMsgTradeStacks;
inline constexpr GameOut<REQUEST_NAME_ACCOUNT, u8, MsgText<122>> CharMsgSend84;
inline constexpr GameOut<REQUEST_UNEQUIP, u8, u16, u8> CharMsgSend85;
inline constexpr GameOut<REQUEST_UNEQUIP_HERO, MsgWord, u8, u16, u8> CharMsgSend86;
inline constexpr GameOut<REQUEST_USE_GADGET, MsgWord, u8> CharMsgSend87;
inline constexpr GameOut<REQUEST_USE_ITEM_ON_GADGET, MsgWord, u32> CharMsgSend88;
inline constexpr GameOut<REQUEST_ANSWER_GADGET, u32> CharMsgSend89;
inline constexpr GameOut<REQUEST_CHANGE_HAIR_STYLE, u32> CharMsgSend90;
// Make a hero a copy of the player's character.
inline constexpr GameOut<REQUEST_SET_MERCENARY, u16, u32> CharMsgSend91;
inline constexpr GameOut<REQUEST_SET_EQUIPMENT_VISIBILITY, u32, u32> CharMsgSend92;
inline constexpr GameOut<REQUEST_WEAR_TITLE, u32> CharMsgSend93;
inline constexpr GameOut<REQUEST_REMOVE_TITLE> CharMsgSend94;
inline constexpr GameOut<REQUEST_CAPTURE_NO_SKILL> CharMsgSend95;
inline constexpr GameOut<REQUEST_CAPTURE_SKILL, u32> CharMsgSend96;
inline constexpr GameOut<REQUEST_PUT_SKILL_IN_SLOT, MsgWord, u32, u32, u32> CharMsgSend97;
// Fill the whole bar.
inline constexpr GameOut<REQUEST_SKILL_BAR, MsgWord, MsgTruncatedList<u32, 8>> CharMsgSend98;
inline constexpr GameOut<REQUEST_SWAP_SKILLS, MsgWord, u32, u32, u32, u32> CharMsgSend99;
inline constexpr GameOut<REQUEST_MOVE_SKILL, MsgWord, u32, u32, u32> CharMsgSend100;    // move a skill to an empty slot
// The campaign and profession of a new character.
inline constexpr GameOut<REQUEST_NEW_PROFESSION, u8, u8> CharMsgSend101;
inline constexpr GameOut<102, MsgText<32>> CharMsgSend102;
inline constexpr GameOut<103, MsgText<32>, u8> CharMsgSend103;
inline constexpr GameOut<REQUEST_REPORT_PLAYER, MsgText<32>, u8> CharMsgSend198;

// Buys from a vendor or sells to one. Sends CharMsgTradeStacks if there are quantities, otherwise CharMsgTrade. If only
// one side has quantities, those of the other side are all 1.
void CharMsgSend80(u32 kind, u32 givenGold, std::span<const u32> givenItems, u32 askedGold,
                   std::span<const u32> askedItems, std::span<const u8> givenQuantities = {},
                   std::span<const u8> askedQuantities = {});
