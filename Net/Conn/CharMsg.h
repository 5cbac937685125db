#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the character client: each message by its code, called with its fields.

inline constexpr GameOut<14, MsgWord, u32, u32> CharMsgSend14;      // an attribute, one rank lower
inline constexpr GameOut<15, MsgWord, u32, u32> CharMsgSend15;      // an attribute, one rank higher
// All attributes of a template
inline constexpr GameOut<16, MsgWord, MsgCutList<u32, 16>, MsgCutList<u32, 16>> CharMsgSend16;
inline constexpr GameOut<18, u32> CharMsgSend18;                    // abandon a quest
inline constexpr GameOut<19, u32> CharMsgSend19;                    // the texts of a quest are wanted
inline constexpr GameOut<20> CharMsgSend20;                         // no quest is followed
inline constexpr GameOut<22, u32, u8> CharMsgSend22;    // the quest to follow, and whether its place is unknown
inline constexpr GameOut<23, MsgWord, u32> CharMsgSend23;           // how a hero fights
inline constexpr GameOut<24, MsgWord, MsgWord> CharMsgSend24;       // whom a hero shall fight
inline constexpr GameOut<25, MsgWord> CharMsgSend25;                // a hero drops what it carries
inline constexpr GameOut<27, u32> CharMsgSend27;
inline constexpr GameOut<28, MsgWord, u32> CharMsgSend28;           // a hero uses a skill by itself, or not
inline constexpr GameOut<30, MsgWord, MsgPoint32> CharMsgSend30;    // a hero's flag
inline constexpr GameOut<31, MsgPoint32> CharMsgSend31;             // the party's flag
inline constexpr GameOut<32, MsgWord, u32, u32, MsgWord> CharMsgSend32;     // a hero uses a skill at once
inline constexpr GameOut<33, MsgWord, u32, u32> CharMsgSend33;      // a hero no longer is to use that skill
inline constexpr GameOut<35, u16> CharMsgSend35;                    // a hero joins
inline constexpr GameOut<36, u16> CharMsgSend36;                    // a hero leaves
inline constexpr GameOut<37, u8> CharMsgSend37;                     // an observer's camera is guided
inline constexpr GameOut<38, MsgWord, u32> CharMsgSend38;           // tells the party: a buff
inline constexpr GameOut<39, MsgWord, u32> CharMsgSend39;           // tells the party: an effect
inline constexpr GameOut<40, u8, MsgWord> CharMsgSend40;            // tells the party: one's own state, or the target
inline constexpr GameOut<42, MsgWord, u32> CharMsgSend42;           // tells the party: a skill
inline constexpr GameOut<43, MsgWord, u32, u32> CharMsgSend43;      // tells the party: the weapons
inline constexpr GameOut<44, MsgWord, u8> CharMsgSend44;            // attack
inline constexpr GameOut<45, MsgWord, u32, u32, u8> CharMsgSend45;      // attack with a skill
inline constexpr GameOut<46> CharMsgSend46;                         // cancel whatever one does
inline constexpr GameOut<47, u32> CharMsgSend47;                    // end a buff that one keeps up
inline constexpr GameOut<48, u32> CharMsgSend48;
inline constexpr GameOut<49, u32, MsgList<u32, 16>> CharMsgSend49;      // a drawing on the compass
inline constexpr GameOut<50, u32, u8> CharMsgSend50;                // drop an item
inline constexpr GameOut<52> CharMsgSend52;                         // drop what is in both hands
inline constexpr GameOut<53, u32> CharMsgSend53;                    // drop gold
inline constexpr GameOut<54, u32> CharMsgSend54;                    // equip an item
inline constexpr GameOut<55, MsgWord, u32> CharMsgSend55;           // a hero equips an item
inline constexpr GameOut<56, u8> CharMsgSend56;                     // the set of weapons to use
inline constexpr GameOut<57, MsgWord> CharMsgSend57;                // follow
inline constexpr GameOut<58, u32, u8, MsgList<u32, 4>> CharMsgSend58;       // buy a service for the guild hall
inline constexpr GameOut<59, u32, u8, u32> CharMsgSend59;           // a gift to a faction
inline constexpr GameOut<60, u32, MsgText<32>, MsgText<6>> CharMsgSend60;       // found a guild
inline constexpr GameOut<61, u32, MsgList<u32, 4>> CharMsgSend61;
inline constexpr GameOut<62, u32, u8, u8, u8, u8, u8, u16, u8> CharMsgSend62;       // the guild's cape
inline constexpr GameOut<63, MsgWord, u8> CharMsgSend63;            // talk
inline constexpr GameOut<64, u32, MsgList<u32, 4>> CharMsgSend64;
inline constexpr GameOut<65, u32> CharMsgSend65;                    // the answer to whoever talks
inline constexpr GameOut<66, u32> CharMsgSend66;                    // where a learnt skill goes
// Walk with the keys: place, direction and facing
inline constexpr GameOut<67, MsgPoint32, MsgPoint32> CharMsgSend67;
inline constexpr GameOut<68, MsgPoint32> CharMsgSend68;             // walk to a place
inline constexpr GameOut<69, MsgWord, u8> CharMsgSend69;            // pick up
inline constexpr GameOut<70, MsgFloatBits, MsgFloatBits> CharMsgSend70;     // turn
inline constexpr GameOut<71, MsgWord, u8> CharMsgSend71;            // another secondary profession
inline constexpr GameOut<72, MsgWord> CharMsgSend72;                // an observer's camera follows an agent
inline constexpr GameOut<73, u8> CharMsgSend73;                     // a marker
inline constexpr GameOut<74, u32> CharMsgSend74;                    // an observer's camera follows a player
inline constexpr GameOut<75, MsgList<u8, 256>> CharMsgSend75;       // the character's preferences
inline constexpr GameOut<76, u32, u32, MsgWord, u8> CharMsgSend76;      // use a skill
inline constexpr GameOut<77, MsgPoint32> CharMsgSend77;             // where the character is
inline constexpr GameOut<78, MsgPoint32> CharMsgSend78;             // jump to a place, for those who may
inline constexpr GameOut<79, MsgWord> CharMsgSend79;
inline constexpr GameOut<80, u8, u32, MsgList<u32, 16>, u32, MsgList<u32, 16>> CharMsgTrade;    // buy or sell
inline constexpr GameOut<81, u8> CharMsgSend81;                     // no quote is wanted any more
// What would this cost?
inline constexpr GameOut<82, u8, u8, u32, MsgList<u32, 16>, u32, MsgList<u32, 16>> CharMsgSend82;
inline constexpr GameOut<83, u8, u32, MsgList<u32, 16>, MsgList<u8, 16>, u32, MsgList<u32, 16>, MsgList<u8, 16>>
    CharMsgTradeStacks;                                             // with a quantity for each item
inline constexpr GameOut<84, u8, MsgText<122>> CharMsgSend84;       // a name for the account
inline constexpr GameOut<85, u8, u16, u8> CharMsgSend85;            // take equipment off
inline constexpr GameOut<86, MsgWord, u8, u16, u8> CharMsgSend86;       // a hero takes equipment off
inline constexpr GameOut<87, MsgWord, u8> CharMsgSend87;            // use a gadget
inline constexpr GameOut<88, MsgWord, u32> CharMsgSend88;           // give an item to whoever stands there
inline constexpr GameOut<89, u32> CharMsgSend89;                    // the answer to a gadget
inline constexpr GameOut<90, u32> CharMsgSend90;                    // a new look
inline constexpr GameOut<91, u16, u32> CharMsgSend91;               // a hero of one's own making, with its voice
inline constexpr GameOut<92, u32, u32> CharMsgSend92;               // which equipment shows
inline constexpr GameOut<93, u32> CharMsgSend93;                    // the title to wear
inline constexpr GameOut<94> CharMsgSend94;                         // wear no title
inline constexpr GameOut<95> CharMsgSend95;                         // capture no skill
inline constexpr GameOut<96, u32> CharMsgSend96;                    // capture this one
inline constexpr GameOut<97, MsgWord, u32, u32, u32> CharMsgSend97;     // a skill for a place of the bar
inline constexpr GameOut<98, MsgWord, MsgCutList<u32, 8>> CharMsgSend98;    // for all places
inline constexpr GameOut<99, MsgWord, u32, u32, u32, u32> CharMsgSend99;    // two skills change places
inline constexpr GameOut<100, MsgWord, u32, u32, u32> CharMsgSend100;       // a skill moves to an empty place
inline constexpr GameOut<101, u8, u8> CharMsgSend101;    // the campaign and the profession of a new character
inline constexpr GameOut<102, MsgText<32>> CharMsgSend102;
inline constexpr GameOut<103, MsgText<32>, u8> CharMsgSend103;
inline constexpr GameOut<198, MsgText<32>, u8> CharMsgSend198;

// The first is sent without, the second with a byte for each value. This sends the one that fits: the bytes are
// optional, and a list of values without any counts as all 1.
void CharMsgSend80(u32 kind, u32 firstValue, std::span<const u32> first, u32 secondValue, std::span<const u32> second,
                   std::span<const u8> firstBytes = {}, std::span<const u8> secondBytes = {});
