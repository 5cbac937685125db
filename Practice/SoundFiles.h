#pragma once
#include "Practice/Content.h"

#include <span>
#include <string_view>

// Writes a sound script. `names` has the names of the files that the script plays, each followed by a 0 character.
// `code` has its instructions.
std::vector<u8> SoundScriptWrite(std::u16string_view names, std::span<const u8> code);

// Sounds of maps: wind with an occasional bird, and music. In the guild hall, both are slower and echo.
constexpr u32 SOUND_MEADOW = 900'902, SOUND_HALL = 900'912, MUSIC_MEADOW = 900'913, MUSIC_HALL = 900'914,
              SOUND_SURF = 900'916;
// Sounds of objects and events: a chest's lid, a new level, healing, and the continuous sounds of magic.
enum SoundFile : u32 { SOUND_LID = 900'907, SOUND_LEVEL, SOUND_HEALED, SOUND_GATHERING, SOUND_FIRE };

void ContentAddSounds(std::vector<ContentFile>& files, const std::string& folder);
