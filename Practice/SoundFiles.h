#pragma once
#include "Practice/Content.h"

#include <span>
#include <string_view>

// A sound that is a program: the names of the files it plays, each ended by a 0 character, and its instructions.
std::vector<u8> SoundScriptWrite(std::u16string_view names, std::span<const u8> code);

// Of places: wind, and a bird now and then; their music. In the hall all is slower, and echoes.
constexpr u32 SOUND_MEADOW = 900'902, SOUND_HALL = 900'912, MUSIC_MEADOW = 900'913, MUSIC_HALL = 900'914,
              SOUND_SURF = 900'916;
// Of things: a lid, somebody's new level, health that comes back, and magic, which goes on
enum SoundFile : u32 { SOUND_LID = 900'907, SOUND_LEVEL, SOUND_HEALED, SOUND_GATHERING, SOUND_FIRE };

void ContentAddSounds(std::vector<ContentFile>& files, const std::string& folder);
