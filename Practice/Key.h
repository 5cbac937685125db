#pragma once
#include "Base/Crypt/Signature.h"

#include <string>
#include <vector>

// The key for which the practice world's programs are signed. It proves nothing outside of it: everybody has it.
std::string PracticePublicKey();                        // as the settings hold it
void PracticeSign(std::vector<u8>& image, const u32* build = nullptr, u32 release = 1);      // of a program: its number
