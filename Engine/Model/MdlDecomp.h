#pragma once
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlWriter.h"
#include "Engine/Services/MsReader.h"

// These functions expand the sections of a packed model file. If the data is corrupt, they return false, and the output
// must not be used.

bool MdlExpandGeometry(std::span<const u8> packed, MdlWriter& out);
bool MdlExpandCloths(MsReader& in, u32 count, MdlWriter& out);

// Sequences may be in other files with the same skeleton. `animations` contains the names that the file lists, and
// receives those that can be used, in the order of MdlSequence::animationFile. `pendingSounds` receives the sounds of
// sequences whose file is missing (MDL_PENDING_SOUNDS).
using MdlAnimationList = std::vector<std::u16string>;
bool MdlExpandDefinition(std::span<const u8> packed, const std::u16string& name, MdlAnimationList& animations,
                         MdlWriter& out, MdlWriter& pendingSounds);

// Merges the sequences of a file and its animation files, sorted by id. If several files have sequences with the same
// id, only those of the first file are used.
std::vector<MdlSequence> MdlJoinSequences(std::span<const std::vector<MdlSequence>* const> files);
// Returns why the sequences of an animation file can't be used for a model, or null if they can.
const char* MdlFindMismatch(const MdlDefinitionFile& animationFile, const std::u16string& modelName, u32 signature,
                            size_t boneCount, u32 visSignature);

// Decode series of numbers that change slowly (see MdlDecompKeys.cpp).
std::vector<u32> MdlReadPackedTimes(MsReader& in, u32 count);
std::vector<MdlRotation> MdlReadPackedRotations(MsReader& in, u32 count);
