#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about items. To send one, call it like a function, with its fields as arguments.

inline constexpr GameOut<106, u32> ItMsgSendBookMission;            // start a book's mission
inline constexpr GameOut<107, u32, u32, u8> ItMsgSendBookAdd;       // add an item to a book
inline constexpr GameOut<108, u32, u8, u16, u8> ItMsgSendBookRemove;    // take an item from a book
inline constexpr GameOut<109, u16> ItMsgSend109;
inline constexpr GameOut<110, u32> ItMsgSendDestroy;
inline constexpr GameOut<111, u32, MsgList<u32, 4>> ItMsgSendDye;
inline constexpr GameOut<112, u32, u8> ItMsgSendEquipBag;           // equip an item as a bag
inline constexpr GameOut<113, u32, u32> ItMsgSendUseKit;            // use a kit on an item
inline constexpr GameOut<114, u32, u32> ItMsgSendUseTome;           // learn a skill from a tome
inline constexpr GameOut<115, u32, u32> ItMsgSend115;
inline constexpr GameOut<116, u32, u32> ItMsgSend116;
inline constexpr GameOut<117, u32> ItMsgSendUseConfirmed;           // use an item after the player has confirmed it
inline constexpr GameOut<118, u8, MsgRows<6, u8, u32>> ItMsgSend118;
inline constexpr GameOut<119, u32, u16, u8> ItMsgSendMove;
inline constexpr GameOut<120, u16> ItMsgSendTakeFound;              // take all items that were found
inline constexpr GameOut<121, u8, u8> ItMsgSendSwapBags;
inline constexpr GameOut<122, u32, u32, u16, u8> ItMsgSendSplit;    // move part of a stack
inline constexpr GameOut<124, u16, u32, u32> ItMsgSendSalvage;
inline constexpr GameOut<125> ItMsgSendSalvageCancel;
inline constexpr GameOut<126> ItMsgSendSalvageConfirm;              // although the item may be destroyed
inline constexpr GameOut<127> ItMsgSendSalvageMaterials;            // take the item's materials
inline constexpr GameOut<128, u8> ItMsgSendSalvageComponent;        // take this component
inline constexpr GameOut<129, u32, u32> ItMsgSendStoreGold;         // the new amounts of carried and stored gold
inline constexpr GameOut<130, u32, u16, u8> ItMsgSendRemoveBag;     // unequip a bag
inline constexpr GameOut<131, u32> ItMsgSendUse;
inline constexpr GameOut<132, u8, u32> ItMsgSendUpgradeChoose;
inline constexpr GameOut<133, u16, u32> ItMsgSendUpgrade;
inline constexpr GameOut<134> ItMsgSendUpgradeCancel;
inline constexpr GameOut<135> ItMsgSendUpgradeConfirm;
inline constexpr GameOut<136, u8> ItMsgSend136;
inline constexpr GameOut<137, u8, u8> ItMsgSendCreationDye;         // dye what a new character wears
inline constexpr GameOut<138, u16> ItMsgSendArenaEquipment;
inline constexpr GameOut<139, u16, u16, MsgList<u16, 4>, u8, u8, u8> ItMsgSendArenaItem;
inline constexpr GameOut<140, u8, u8, u8> ItMsgSend140;
