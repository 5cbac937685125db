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
// Sounds of sequences whose file is missing go apart (MDL_LATE_SOUNDS).
bool MdlExpandDefinition(std::span<const u8> packed, const std::u16string& name, MdlAnimationList& animations,
                         MdlWriter& out, MdlWriter& lateSounds);

// The sequences of a file and of its animation files, by id. The first one that has an id gives all its variants.
std::vector<MdlSequence> MdlJoinSequences(std::span<const std::vector<MdlSequence>* const> files);
// Why a file can't lend its sequences to a model with such a skeleton; null: it can.
const char* MdlFindMismatch(const MdlDefinitionFile& lender, const std::u16string& model, u32 signature, size_t bones,
                            u32 visSignature);

// Codes for numbers that change slowly; see MdlDecompKeys.cpp.
std::vector<u32> MdlReadPackedTimes(MsReader& in, u32 count);
std::vector<MdlRotation> MdlReadPackedRotations(MsReader& in, u32 count);
