#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the items: each message by its code, called with its fields.

inline constexpr GameOut<106, u32> ItMsgSend106;                    // begin a book's mission
inline constexpr GameOut<107, u32, u32, u8> ItMsgSend107;           // put an item into a book
inline constexpr GameOut<108, u32, u8, u16, u8> ItMsgSend108;       // take it out
inline constexpr GameOut<109, u16> ItMsgSend109;
inline constexpr GameOut<110, u32> ItMsgSend110;                    // destroy an item
inline constexpr GameOut<111, u32, MsgList<u32, 4>> ItMsgSend111;       // dye it
inline constexpr GameOut<112, u32, u8> ItMsgSend112;                // use an item as a bag
inline constexpr GameOut<113, u32, u32> ItMsgSend113;               // use a kit on an item
inline constexpr GameOut<114, u32, u32> ItMsgSend114;               // learn a skill from a tome
inline constexpr GameOut<115, u32, u32> ItMsgSend115;
inline constexpr GameOut<116, u32, u32> ItMsgSend116;
inline constexpr GameOut<117, u32> ItMsgSend117;                    // use an item after a question
inline constexpr GameOut<118, u8, MsgRows<6, u8, u32>> ItMsgSend118;
inline constexpr GameOut<119, u32, u16, u8> ItMsgSend119;           // move an item
inline constexpr GameOut<120, u16> ItMsgSend120;                    // take all that is in the bag of what was found
inline constexpr GameOut<121, u8, u8> ItMsgSend121;                 // two bags change places
inline constexpr GameOut<122, u32, u32, u16, u8> ItMsgSend122;      // move a part of a stack
inline constexpr GameOut<124, u16, u32, u32> ItMsgSend124;          // salvage an item
inline constexpr GameOut<125> ItMsgSend125;                         // not after all
inline constexpr GameOut<126> ItMsgSend126;                         // yes, although it may be lost
inline constexpr GameOut<127> ItMsgSend127;                         // for its materials
inline constexpr GameOut<128, u8> ItMsgSend128;                     // for this component
inline constexpr GameOut<129, u32, u32> ItMsgSend129;               // gold carried and stored
inline constexpr GameOut<130, u32, u16, u8> ItMsgSend130;           // take a bag off
inline constexpr GameOut<131, u32> ItMsgSend131;                    // use an item
inline constexpr GameOut<132, u8, u32> ItMsgSend132;                // take this upgrade
inline constexpr GameOut<133, u16, u32> ItMsgSend133;               // upgrade an item
inline constexpr GameOut<134> ItMsgSend134;                         // not after all
inline constexpr GameOut<135> ItMsgSend135;                         // yes
inline constexpr GameOut<136, u8> ItMsgSend136;
inline constexpr GameOut<137, u8, u8> ItMsgSend137;                 // dye what a new character wears
inline constexpr GameOut<138, u16> ItMsgSend138;                    // the equipment of the arena
inline constexpr GameOut<139, u16, u16, MsgList<u16, 4>, u8, u8, u8> ItMsgSend139;      // create an item for the arena
inline constexpr GameOut<140, u8, u8, u8> ItMsgSend140;
