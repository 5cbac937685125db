#pragma once
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlWriter.h"
#include "Engine/Services/MsReader.h"

// The parts of a packed model file. Each answers false when its data is damaged; what it wrote until then is useless.

bool MdlExpandGeometry(std::span<const u8> packed, MdlWriter& out);
bool MdlExpandCloths(MsReader& in, u32 count, MdlWriter& out);

// Sequences may lie in other files with the same skeleton. These are the names that a file lists; those that could be
// used come back, in the order in which the sequences count them.
using MdlAnimationList = std::vector<std::u16string>;
bool MdlExpandDefinition(std::span<const u8> packed, const std::u16string& name, MdlAnimationList& animations,
                         MdlWriter& out);

// The sequences of a file and of its animation files, by id. The first one that has an id gives all its variants.
std::vector<MdlSequence> MdlJoinSequences(std::span<const std::vector<MdlSequence>* const> files);

// Codes for numbers that change slowly; see MdlDecompKeys.cpp.
std::vector<u32> MdlReadPackedTimes(MsReader& in, u32 count);
std::vector<MdlRotation> MdlReadPackedRotations(MsReader& in, u32 count);
