#pragma once
#include "Base/rtl/Types.h"

// Installing and removing the program, and the install record that the rest of the client reads. The record stands in
// the settings store of the user or, when that one can be written, of the machine.

constexpr u32 InStringCount = 15;
// Once, before anything else here. The texts are in the 8-bit code page; the first is the program's title.
void InInstallInit(const char* const (&texts)[InStringCount]);

bool InGetInstallPath(char16_t* out, u32 n);            // the installed program file; empty when there is none
void InSetInstallPath(const char16_t* program);         // of an installation that was moved
s32  InGetTerritory();                                  // -1: none
void InSetTerritory(u32 territory);
void InSetChapter(u32 chapter);                         // of a set of discs: installed
u32  InGetTriedBuild();                                 // that was installed last and hasn't proved itself; 0: none
void InSetTriedBuild(u32 build);

// The latest release that is known of what comes signed from the servers. Nothing earlier is taken.
enum class InSigned { Program, LoginLibrary };
u32  InGetRelease(InSigned of);
void InSetRelease(InSigned of, u32 release);

void InGetCdValue(char16_t* out, u32 n);
void InSetCdValue(const char16_t* product, const char16_t* textOrNull);     // null deletes the product's record
void InGetDocumentsFolder(char16_t* out, u32 n);        // for what the player keeps: pictures, templates, logs

// The login library's name. Older programs wrote it beside themselves.
constexpr char16_t InLoginLibrary[] = u"DeDuvevUvazuz.dll";

// Writes the image to the target, registers it and starts it. False: it failed, and everything is as it was before.
bool InInstallAndLaunch(const void* image, u32 size, const char16_t* target, bool imageOption);
void InUninstall();

const char* InStringGet(u32 index);
void InStringGetW(u32 index, u32 n, char16_t* out);
const char16_t* InGetProductTitle();
