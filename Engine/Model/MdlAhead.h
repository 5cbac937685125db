#pragma once
#include "Engine/Model/MdlLoad.h"

// While it is on, files of models are read, and expanded if they still are as a server delivers them, on a thread of
// their own: a large one takes longer than a frame lasts. What is made from such a file stays unseen until then.

std::vector<u32> MdlAheadSwitch(bool on);         // off: the files that it forgets, for they weren't taken yet
bool MdlAheadIsOn();
void MdlAheadRead(u32 fileId);                    // MdlAheadTake has it later; asking again changes nothing
bool MdlAheadTake(u32& fileId, MdlFileContent& content);        // the next one that is read
