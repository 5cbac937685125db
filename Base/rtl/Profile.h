#pragma once
#include "Base/rtl/Handle.h"

// Text files with [sections] that contain lines of the form key=value,value... A value is read by its index in the
// line. The case of A to Z doesn't matter in the names of sections and keys. Close profiles and enumerations with
// HandleClose.

using HProfile = THandle<class CProfile>*;
using HProfSectionEnum = THandle<class CProfSectionEnum>*;
using HProfKeyEnum = THandle<class CProfKeyEnum>*;

HProfile ProfileCreate();
// Values in later files override earlier ones. Returns false if the file can't be opened.
bool ProfileAddFile(HProfile profile, const char16_t* name);
bool ProfileSave(HProfile profile, const char16_t* name);

// These return the default if there is no such value. Numbers may be decimal, hexadecimal (0x) or octal (0). A returned
// text is valid until its value is replaced or the profile is closed.
const char16_t* ProfileGetString(HProfile profile, const char16_t* section, const char16_t* key,
                                 const char16_t* defaultValue, u32 index = 0);
u32 ProfileGetInt(HProfile profile, const char16_t* section, const char16_t* key, u32 defaultValue, u32 index = 0);
s32 ProfileGetSignedInt(HProfile profile, const char16_t* section, const char16_t* key, s32 defaultValue,
                        u32 index = 0);
f32 ProfileGetFloat(HProfile profile, const char16_t* section, const char16_t* key, f32 defaultValue, u32 index = 0);

const char16_t* ProfileSetString(HProfile profile, const char16_t* section, const char16_t* key,
                                 const char16_t* value, u32 index = 0);
void ProfileSetInt(HProfile profile, const char16_t* section, const char16_t* key, u32 value, u32 index = 0);

// Return the names in the order in which they first occurred, then null.
HProfSectionEnum ProfileEnumSections(HProfile profile);
const char16_t* ProfileSectionEnumNext(HProfSectionEnum sections);
HProfKeyEnum ProfileEnumKeys(HProfile profile, const char16_t* section);
const char16_t* ProfileKeyEnumNext(HProfKeyEnum keys);
