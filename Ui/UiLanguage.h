#pragma once
#include "Base/rtl/Types.h"

// The languages of texts and voices. Which are allowed depends on where the player is and on the territory that the
// program was sold in. For a moment another language can take the place of the chosen one.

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

void UiLanguageStart();                           // the first allowed ones, beginning with the player's
