#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about the character and its companions. To send one, call it like a function, with its
// fields as arguments.

inline constexpr GameOut<14, MsgWord, u32, u32> CharMsgSend14;      // lower an attribute by one rank
inline constexpr GameOut<15, MsgWord, u32, u32> CharMsgSend15;      // raise an attribute by one rank
// Set the ranks of several attributes.
inline constexpr GameOut<16, MsgWord, MsgTruncatedList<u32, 16>, MsgTruncatedList<u32, 16>> CharMsgSend16;
inline constexpr GameOut<18, u32> CharMsgSend18;                    // abandon a quest
inline constexpr GameOut<19, u32> CharMsgSend19;                    // request a quest's text
inline constexpr GameOut<20> CharMsgSend20;                         // follow no quest
inline constexpr GameOut<22, u32, u8> CharMsgSend22;                // follow a quest; whether its position is unknown
inline constexpr GameOut<23, MsgWord, u32> CharMsgSend23;           // a hero's mode (HeroMode)
inline constexpr GameOut<24, MsgWord, MsgWord> CharMsgSend24;       // the target of a hero
inline constexpr GameOut<25, MsgWord> CharMsgSend25;                // a hero drops what it carries
inline constexpr GameOut<27, u32> CharMsgSend27;
inline constexpr GameOut<28, MsgWord, u32> CharMsgSend28;           // toggle whether a hero uses a skill by itself
inline constexpr GameOut<30, MsgWord, MsgPoint32> CharMsgSend30;    // send a hero to a flag
inline constexpr GameOut<31, MsgPoint32> CharMsgSend31;             // send all heroes to a flag
inline constexpr GameOut<32, MsgWord, u32, u32, MsgWord> CharMsgSend32;    // a hero uses a skill now
inline constexpr GameOut<33, MsgWord, u32, u32> CharMsgSend33;      // cancel that a hero uses a skill
inline constexpr GameOut<35, u16> CharMsgSend35;                    // add a hero to the party
inline constexpr GameOut<36, u16> CharMsgSend36;                    // remove a hero from the party
inline constexpr GameOut<37, u8> CharMsgSend37;                     // whether an observer's camera moves by itself
inline constexpr GameOut<38, MsgWord, u32> CharMsgSend38;           // announce an effect that an agent maintains
inline constexpr GameOut<39, MsgWord, u32> CharMsgSend39;           // announce an effect
inline constexpr GameOut<40, u8, MsgWord> CharMsgSend40;            // announce the character's state or the target
inline constexpr GameOut<42, MsgWord, u32> CharMsgSend42;           // announce a skill
inline constexpr GameOut<43, MsgWord, u32, u32> CharMsgSend43;      // announce the weapons
inline constexpr GameOut<44, MsgWord, u8> CharMsgSend44;            // attack
inline constexpr GameOut<45, MsgWord, u32, u32, u8> CharMsgSend45;    // attack with a skill
inline constexpr GameOut<46> CharMsgSend46;                         // cancel the character's current action
inline constexpr GameOut<47, u32> CharMsgSend47;                    // end an effect that the character maintains
inline constexpr GameOut<48, u32> CharMsgSend48;
inline constexpr GameOut<49, u32, MsgList<u32, 16>> CharMsgSend49;    // draw on the compass
inline constexpr GameOut<50, u32, u8> CharMsgSend50;                // drop an item
inline constexpr GameOut<52> CharMsgSend52;                         // drop what the character carries in its hands
inline constexpr GameOut<53, u32> CharMsgSend53;                    // drop gold
inline constexpr GameOut<54, u32> CharMsgSend54;                    // equip an item
inline constexpr GameOut<55, MsgWord, u32> CharMsgSend55;           // a hero equips an item
inline constexpr GameOut<56, u8> CharMsgSend56;                     // select a weapon set
inline constexpr GameOut<57, MsgWord> CharMsgSend57;                // follow an agent
inline constexpr GameOut<58, u32, u8, MsgList<u32, 4>> CharMsgSend58;    // buy a service for the guild hall
inline constexpr GameOut<59, u32, u8, u32> CharMsgSend59;           // donate to a faction
inline constexpr GameOut<60, u32, MsgText<32>, MsgText<6>> CharMsgSend60;    // found a guild
inline constexpr GameOut<61, u32, MsgList<u32, 4>> CharMsgSend61;
inline constexpr GameOut<62, u32, u8, u8, u8, u8, u8, u16, u8> CharMsgSend62;    // change the guild's cape
inline constexpr GameOut<63, MsgWord, u8> CharMsgSend63;            // talk to an agent
inline constexpr GameOut<64, u32, MsgList<u32, 4>> CharMsgSend64;
inline constexpr GameOut<65, u32> CharMsgSend65;                    // answer in a conversation
inline constexpr GameOut<66, u32> CharMsgSend66;                    // the slot for a new skill
// Walk in a direction. The first point is the current position. The second one is the direction, and its `plane` is an
// AG_FACING_ constant.
inline constexpr GameOut<67, MsgPoint32, MsgPoint32> CharMsgSend67;
inline constexpr GameOut<68, MsgPoint32> CharMsgSend68;             // walk to a point
inline constexpr GameOut<69, MsgWord, u8> CharMsgSend69;            // pick up an item
inline constexpr GameOut<70, MsgFloatBits, MsgFloatBits> CharMsgSend70;    // turn
inline constexpr GameOut<71, MsgWord, u8> CharMsgSend71;            // change the secondary profession
inline constexpr GameOut<72, MsgWord> CharMsgSend72;                // an observer's camera follows an agent
inline constexpr GameOut<73, u8> CharMsgSend73;                     // an observer's camera shows a marker
inline constexpr GameOut<74, u32> CharMsgSend74;                    // an observer's camera follows a player
inline constexpr GameOut<75, MsgList<u8, 256>> CharMsgSend75;       // store the character's preferences
inline constexpr GameOut<76, u32, u32, MsgWord, u8> CharMsgSend76;    // use a skill
inline constexpr GameOut<77, MsgPoint32> CharMsgSend77;             // the position where the character has stopped
inline constexpr GameOut<78, MsgPoint32> CharMsgSend78;             // jump to a point, in instances for developers
inline constexpr GameOut<79, MsgWord> CharMsgSend79;
inline constexpr GameOut<80, u8, u32, MsgList<u32, 16>, u32, MsgList<u32, 16>> CharMsgTrade;    // buy or sell
inline constexpr GameOut<81, u8> CharMsgSend81;                     // cancel the request for a quote
// Request a quote from a vendor.
inline constexpr GameOut<82, u8, u8, u32, MsgList<u32, 16>, u32, MsgList<u32, 16>> CharMsgSend82;
inline constexpr GameOut<83, u8, u32, MsgList<u32, 16>, MsgList<u8, 16>, u32, MsgList<u32, 16>, MsgList<u8, 16>>
    CharMsgTradeStacks;                                             // buy or sell, with a quantity for each item
inline constexpr GameOut<84, u8, MsgText<122>> CharMsgSend84;       // rename the account
inline constexpr GameOut<85, u8, u16, u8> CharMsgSend85;            // unequip an item
inline constexpr GameOut<86, MsgWord, u8, u16, u8> CharMsgSend86;    // a hero unequips an item
inline constexpr GameOut<87, MsgWord, u8> CharMsgSend87;            // use a gadget
inline constexpr GameOut<88, MsgWord, u32> CharMsgSend88;           // use an item on a gadget
inline constexpr GameOut<89, u32> CharMsgSend89;                    // answer a gadget's question
inline constexpr GameOut<90, u32> CharMsgSend90;                    // change the hair style
inline constexpr GameOut<91, u16, u32> CharMsgSend91;               // make a hero a copy of the player's character
inline constexpr GameOut<92, u32, u32> CharMsgSend92;               // which equipment is visible
inline constexpr GameOut<93, u32> CharMsgSend93;                    // display a title
inline constexpr GameOut<94> CharMsgSend94;                         // display no title
inline constexpr GameOut<95> CharMsgSend95;                         // capture no skill
inline constexpr GameOut<96, u32> CharMsgSend96;                    // capture a skill
inline constexpr GameOut<97, MsgWord, u32, u32, u32> CharMsgSend97;    // put a skill into a slot of the bar
inline constexpr GameOut<98, MsgWord, MsgTruncatedList<u32, 8>> CharMsgSend98;    // fill the whole bar
inline constexpr GameOut<99, MsgWord, u32, u32, u32, u32> CharMsgSend99;    // swap two skills
inline constexpr GameOut<100, MsgWord, u32, u32, u32> CharMsgSend100;    // move a skill to an empty slot
inline constexpr GameOut<101, u8, u8> CharMsgSend101;               // campaign and profession of a new character
inline constexpr GameOut<102, MsgText<32>> CharMsgSend102;
inline constexpr GameOut<103, MsgText<32>, u8> CharMsgSend103;
inline constexpr GameOut<198, MsgText<32>, u8> CharMsgSend198;

// Buys from a vendor or sells to one. Sends CharMsgTradeStacks if there are quantities, otherwise CharMsgTrade. If only
// one side has quantities, those of the other side are all 1.
void CharMsgSend80(u32 kind, u32 givenGold, std::span<const u32> givenItems, u32 askedGold,
                   std::span<const u32> askedItems, std::span<const u8> givenQuantities = {},
                   std::span<const u8> askedQuantities = {});
