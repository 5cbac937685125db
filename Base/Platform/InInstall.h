#pragma once
#include "Base/rtl/Types.h"

// Installs and removes the program, and maintains the install record that the other modules read. The record is in the
// settings store of the machine if that can be written, else in the user's.

constexpr u32 InStringCount = 15;
// Call this before any other function in this header. The strings are in the 8-bit code page; the first is the
// program's title.
void InInstallInit(const char* const (&texts)[InStringCount]);

bool InGetInstallPath(char16_t* out, u32 n);            // the installed program file; empty if there is none
void InSetInstallPath(const char16_t* program);         // after an installation was moved
s32  InGetTerritory();                                  // -1: none
void InSetTerritory(u32 territory);
void InSetChapter(u32 chapter);                         // marks a campaign from a set of discs as installed
// Returns the build that was installed last, or 0 once it has started successfully.
u32  InGetTriedBuild();
void InSetTriedBuild(u32 build);

// The latest known release of signed downloads. Older ones are rejected.
enum class InSigned { Program, LoginLibrary };
u32  InGetRelease(InSigned download);
void InSetRelease(InSigned download, u32 release);

void InGetCdValue(char16_t* out, u32 n);
void InSetCdValue(const char16_t* product, const char16_t* textOrNull);     // null deletes the product's record
void InGetDocumentsFolder(char16_t* out, u32 n);        // for the player's files: screenshots, templates, logs

// The login library's name. Older programs wrote the library to their own folder, so uninstalling deletes it there.
constexpr char16_t InLoginLibrary[] = u"DeDuvevUvazuz.dll";

// Writes the image to the target, registers it and starts it. If that fails, returns false, and nothing has changed.
bool InInstallAndLaunch(const void* image, u32 size, const char16_t* target, bool imageOption);
void InUninstall();

const char* InStringGet(u32 index);
void InStringGetW(u32 index, u32 n, char16_t* out);
const char16_t* InGetProductTitle();
