#pragma once
#include "Practice/Content.h"

#include <span>
#include <string_view>

// A sound that is a program: the names of the files it plays, each ended by a 0 character, and its instructions.
std::vector<u8> SoundScriptWrite(std::u16string_view names, std::span<const u8> code);

constexpr u32 SOUND_MEADOW = 900'902;             // wind, and a bird now and then

void ContentAddSounds(std::vector<ContentFile>& files, const std::string& folder);
