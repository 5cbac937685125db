#pragma once
#include "Base/rtl/Types.h"

// Installing and removing the program, and the install record that the rest of the client reads.

constexpr u32 InStringCount = 15;
void InInstallInit(const char* const (&texts)[InStringCount], const u8 (&applicationId)[16]);    // once, before anything else here

bool InGetInstallPath(char16_t* out, u32 n);            // the installed program file; empty when there is none
s32  InGetTerritory();                                  // -1: none
void InSetTerritory(u32 territory);
void InSetChapter(u32 chapter);
void InGetCdValue(char16_t* out, u32 n);
void InSetCdValue(const char16_t* name, const char16_t* textOrNull);    // null deletes the record
void InGetDocumentsFolder(char16_t* out, u32 n);

bool InIsVistaOrLater();
bool InIsWindows8OrLater();
bool InIsUacEnabled();
bool InIsAdministrator();
bool InInstallCheckElevation();
bool InVerifyGameAccess();

bool InInstallAndLaunch(const void* image, u32 size, const char16_t* target, bool imageOption);
void InUninstall();

const char* InStringGet(u32 index);
void InStringGetW(u32 index, u32 n, char16_t* out);
const char16_t* InGetProductTitle();
