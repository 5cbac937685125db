#pragma once
#include "Ui/UiSheet.h"

// The images of the windows about matches, battles and tournaments.

constexpr UiSheet OB_MATCH_ICONS = {158156, {256, 128}, {24, 24}};        // 31 cells, by the match's map or event
constexpr UiSheet OB_BATTLE_IMAGES = {283989, {128, 128}, {64, 64}};      // challenge, rated, tournament entry, match
constexpr UiSheet OB_SORT_ICONS = {293024, {128, 32}, {24, 24}};          // a plain list, pairs; each also highlighted
constexpr UiSheet OB_SORT_BUTTONS = {293022, {64, 64}, {24, 24}};         // cell 1 closed, 2 open
constexpr u32 OB_FILE_PAIR_BRACKET = 294240;                              // 64 x 64; only the right 48 columns are used
