#pragma once
#include "Base/rtl/Types.h"

// The languages of text and voices. The player's region, and the territory in which the program was sold, determine
// which ones are available. An override temporarily replaces the language that the player has chosen.

enum UiLanguageKind : u32 { UI_LANGUAGE_TEXT, UI_LANGUAGE_AUDIO, UI_LANGUAGE_KINDS };

enum class UiLanguageReason : u32 { Allowed, NotHere, Unknown, NotInStore, NotInRegion };

bool UiLanguageIsAllowed(u32 language, u32 kind, UiLanguageReason* reason = nullptr);
bool UiLanguageTrySet(u32 language, u32 kind);
void UiLanguageSet(u32 language, u32 kind);
u32  UiLanguageGet(u32 kind);
u32  UiLanguageGetChosen(u32 kind);
u32  UiLanguageDefault();
u32  UiLanguageDefaultAudio();
void UiLanguageResetDefaults();
void UiLanguageOverride(u32 language, u32 alternative, u32 kind);
void UiLanguageClearOverrides();

void UiLanguageStart();                           // selects the player's languages, or else the first available ones
