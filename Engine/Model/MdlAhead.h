#pragma once
#include "Engine/Model/MdlLoad.h"

// Reads model files on a background thread, because reading and expanding a large file takes longer than a frame.
// Models are invisible until their file has been read. While this is disabled, MdlLoad.cpp reads files immediately.

// Enables or disables reading in the background. If it is disabled, returns the files that were requested, but not
// taken yet. The caller has to load them.
std::vector<u32> MdlAheadSetEnabled(bool isEnabled);
bool MdlAheadIsEnabled();
void MdlAheadRequestFile(u32 fileId);             // requests a file for MdlAheadTakeFile; repeated requests are ignored
bool MdlAheadTakeFile(u32& fileId, MdlFileContent& content);    // the next file; false if none has been read

