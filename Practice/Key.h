#pragma once
#include "Base/Crypt/Signature.h"

#include <string>
#include <vector>

// The key that signs the programs of the practice world. It protects nothing, because anybody can read it here.

// Returns the public key in the form that the settings use.
std::string PracticePublicKey();
// Appends the signature. For a program, `build` is its build number.
void PracticeSign(std::vector<u8>& image, const u32* build = nullptr, u32 release = 1);
