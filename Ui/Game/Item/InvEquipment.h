#pragma once
#include "Engine/Frame/Frame.h"

// The equipment of the player's character or a hero, around a doll that wears it.
intptr_t InvEquipmentProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { INV_EQUIPMENT_SET_AGENT = 64 };        // a: agent, 0: none
enum : u32 { INV_EQUIPMENT_NOTIFY_WEAPON_SETS = 6, INV_EQUIPMENT_NOTIFY_PVP_ITEMS = 7 };      // the button was clicked

// A menu that selects where a piece of the player's equipment is visible. Create parameter: the InvVisiblePiece.
intptr_t InvVisibilityStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum InvVisiblePiece : u32 { INV_PIECE_CAPE, INV_PIECE_HELM, INV_PIECE_COSTUME, INV_PIECE_COSTUME_HEAD };
