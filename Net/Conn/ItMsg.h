/*
 * Defines one constant object for each item request, with the message's number and the types of
 * its fields, in sending order, as template arguments. The objects keep no state, so each call
 * must pass everything the message says. Salvaging and upgrading take several messages: one starts
 * the process, and others confirm or cancel it.
 */
#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about items. To send one, call it like a function, with its fields as arguments.

inline constexpr GameOut<REQUEST_BEGIN_MISSION_OF_BOOK, u32> ItMsgSendBookMission;
inline constexpr GameOut<REQUEST_ADD_TO_BOOK, u32, u32, u8> ItMsgSendBookAdd;
inline constexpr GameOut<REQUEST_TAKE_FROM_BOOK, u32, u8, u16, u8> ItMsgSendBookRemove;
inline constexpr GameOut<109, u16> ItMsgSend109;
inline constexpr GameOut<REQUEST_DESTROY_ITEM, u32> ItMsgSendDestroy;
// The list can have up to four values. It is sent as a two-byte count and the used values only, so
// three of them take 2 + 3 * 4 = 14 bytes.
inline constexpr GameOut<REQUEST_DYE_ITEM, u32, MsgList<u32, 4>> ItMsgSendDye;
inline constexpr GameOut<REQUEST_EQUIP_BAG, u32, u8> ItMsgSendEquipBag;
inline constexpr GameOut<REQUEST_USE_KIT, u32, u32> ItMsgSendUseKit;
inline constexpr GameOut<REQUEST_LEARN_FROM_TOME, u32, u32> ItMsgSendUseTome;
inline constexpr GameOut<115, u32, u32> ItMsgSend115;
inline constexpr GameOut<116, u32, u32> ItMsgSend116;
inline constexpr GameOut<REQUEST_USE_CONFIRMED_ITEM, u32> ItMsgSendUseConfirmed;
// Rows must be the last field, because all field types after their start belong to each row. They
// are sent as a one-byte count and up to six rows of 5 bytes: two rows take 1 + 2 * 5 = 11 bytes.
inline constexpr GameOut<118, u8, MsgRows<6, u8, u32>> ItMsgSend118;
inline constexpr GameOut<REQUEST_MOVE_ITEM, u32, u16, u8> ItMsgSendMove;
inline constexpr GameOut<REQUEST_ACCEPT_FOUND_ITEMS, u16> ItMsgSendTakeFound;
inline constexpr GameOut<REQUEST_SWAP_BAGS, u8, u8> ItMsgSendSwapBags;
inline constexpr GameOut<REQUEST_SPLIT_STACK, u32, u32, u16, u8> ItMsgSendSplit;
inline constexpr GameOut<REQUEST_SALVAGE, u16, u32, u32> ItMsgSendSalvage;
// Has no fields, so it can only refer to a salvage that was requested before.
inline constexpr GameOut<REQUEST_CANCEL_SALVAGE> ItMsgSendSalvageCancel;
inline constexpr GameOut<REQUEST_CONFIRM_SALVAGE> ItMsgSendSalvageConfirm;    // although the item may be destroyed
inline constexpr GameOut<REQUEST_SALVAGE_MATERIALS> ItMsgSendSalvageMaterials;
inline constexpr GameOut<REQUEST_SALVAGE_COMPONENT, u8> ItMsgSendSalvageComponent;
// The new amounts of carried and stored gold.
inline constexpr GameOut<REQUEST_STORE_GOLD, u32, u32> ItMsgSendStoreGold;
inline constexpr GameOut<REQUEST_UNEQUIP_BAG, u32, u16, u8> ItMsgSendRemoveBag;
inline constexpr GameOut<REQUEST_USE_ITEM, u32> ItMsgSendUse;
inline constexpr GameOut<REQUEST_CHOOSE_UPGRADE, u8, u32> ItMsgSendUpgradeChoose;
inline constexpr GameOut<REQUEST_START_UPGRADE, u16, u32> ItMsgSendUpgrade;
inline constexpr GameOut<REQUEST_CANCEL_UPGRADE> ItMsgSendUpgradeCancel;
inline constexpr GameOut<REQUEST_CONFIRM_UPGRADE> ItMsgSendUpgradeConfirm;
inline constexpr GameOut<136, u8> ItMsgSend136;
inline constexpr GameOut<REQUEST_DYE_CREATION_ITEM, u8, u8> ItMsgSendCreationDye;    // dye what a new character wears
inline constexpr GameOut<REQUEST_GET_PVP_EQUIPMENT, u16> ItMsgSendArenaEquipment;
// The u8 fields directly follow the used part of the list, so their position varies. With two list
// values, the fields take 4 + 2 + 2 * 2 + 3 = 13 bytes.
inline constexpr GameOut<REQUEST_SET_PVP_EQUIPMENT, u16, u16, MsgList<u16, 4>, u8, u8, u8> ItMsgSendArenaItem;
inline constexpr GameOut<140, u8, u8, u8> ItMsgSend140;
