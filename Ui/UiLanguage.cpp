/*
 * Keeps, for text and for audio, the language that was chosen and an optional override, and
 * decides which languages may be used. CheckLanguage makes that decision from the screen, the
 * territory and the login region; UiLanguageSet doesn't ask it, UiLanguageTrySet does. Text
 * changes go through SwitchText, so that the text engine and the frames get the same language. A
 * choice is passed on to the preferences and the servers, while an override is neither saved nor
 * sent.
 */
#include "Ui/UiLanguage.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsLocale.h"
#include "Base/Platform/OsUrl.h"
#include "Base/Platform/Pr.h"
#include "Game/Client/Lang.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Text/Text.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Ui/UiApi.h"

namespace {

// Signed, so that -1 can't be mistaken for language 0. Cast to u32 it becomes 0xFFFFFFFF, which is
// what UiLanguageGet and UiLanguageGetChosen return as long as nothing is set.
constexpr s32 NONE = -1;
struct Choice {
    s32 chosen = NONE, override = NONE;
};
constinit Choice s_choices[UI_LANGUAGE_KINDS];

// Depends on the order of the language values: all up to TextSpanish count as voiced.
bool HasVoices(u32 language) { return language <= TextSpanish || language == TextChineseSimplified; }

void SwitchText(u32 language, u32 frameFlags) {
    TextSetLanguage(language);
    FrameSetLanguage(language, frameFlags);
}

bool Exists(u32 language, u32 kind) {
    if (kind == UI_LANGUAGE_TEXT)
        return language != TextChineseSimplified && language < TextLanguages;
    return HasVoices(language);
}

UiLanguageReason CheckForChina(u32 language, u32 kind) {
    const bool isEnglishAudio = kind != UI_LANGUAGE_TEXT && language == TextEnglish;
    const bool isAllowed = language == TextChineseSimplified || isEnglishAudio;
    return isAllowed ? UiLanguageReason::Allowed : UiLanguageReason::NotInRegion;
}

// Returns whether the player can use the language, or why not. Before the login, the territory decides. Afterwards, the
// region of the account does.
UiLanguageReason CheckLanguage(u32 language, u32 kind) {
    if (!Exists(language, kind))
        return UiLanguageReason::Unknown;

    const UiScreenKind screen = UiApiGetScreenKind();
    // Having no screen yet counts as being before the login, so the territory decides then too.
    const bool isBeforeLogin = screen == UI_SCREEN_LOGIN || screen == UI_SCREEN_NONE;
    if (isBeforeLogin)
        return RegionIsChina(InGetTerritory()) ? CheckForChina(language, kind) : UiLanguageReason::Allowed;

    if (MsCliHasMapFlag8())                       // developers can use all languages
        return UiLanguageReason::Allowed;
    // The store is tested before the region, so a language that both refuse is reported as
    // NotInStore.
    const bool isInStore = language <= TextRussian && language != TextChineseTraditional;
    if (screen == UI_SCREEN_STORE && !isInStore)
        return UiLanguageReason::NotInStore;
    if (RegionIsChina(GcGetLoginRegion()))
        return CheckForChina(language, kind);
    // Only audio gets here with Simplified Chinese, as Exists refuses it for text. Outside China
    // these voices pass before the login and can then be refused after it.
    return language == TextChineseSimplified ? UiLanguageReason::NotHere : UiLanguageReason::Allowed;
}

}  // namespace

bool UiLanguageIsAllowed(u32 language, u32 kind, UiLanguageReason* reasonOrNull) {
    const UiLanguageReason reason = CheckLanguage(language, kind);
    if (reasonOrNull)
        *reasonOrNull = reason;
    return reason == UiLanguageReason::Allowed;
}

bool UiLanguageTrySet(u32 language, u32 kind) {
    if (!UiLanguageIsAllowed(language, kind))
        return false;
    UiLanguageSet(language, kind);
    return true;
}

// Stores the player's choice, and notifies everything that depends on the language. Ends an override.
void UiLanguageSet(u32 language, u32 kind) {
    // Checks the range but not the availability, which UiLanguageTrySet tests before it calls
    // this.
    ASSERT(language < TextLanguages && kind < UI_LANGUAGE_KINDS);
    Choice& choice = s_choices[kind];
    if (choice.chosen == s32(language))
        return;
    choice = {.chosen = s32(language), .override = NONE};

    // Text languages after TextRussian still take effect, but GcSetLanguage isn't told. For audio
    // they are recorded in s_choices, and neither sent nor saved.
    const bool isKnownToServers = language <= TextRussian;
    if (kind == UI_LANGUAGE_TEXT) {
        if (language != TextChineseSimplified)              // only a default, which players can't select
            PrSetInt(PrIntLanguage, s32(language));
        if (isKnownToServers)
            GcSetLanguage(language);
        OsUrlSetLanguage(language);
        MsCliSendTextLanguage(language);
        SwitchText(language, 0);
    } else if (isKnownToServers) {
        MsCliSendAudioLanguage(language);
        PrSetInt(PrIntLanguageAudio, s32(language));
    }
}

u32 UiLanguageGet(u32 kind) {
    ASSERT(kind < UI_LANGUAGE_KINDS);
    const Choice& choice = s_choices[kind];
    return u32(choice.override != NONE ? choice.override : choice.chosen);
}

u32 UiLanguageGetChosen(u32 kind) {
    ASSERT(kind < UI_LANGUAGE_KINDS);
    return u32(s_choices[kind].chosen);
}

// Prefers the system's language, then the lowest allowed value up to TextRussian. If none passes,
// it returns the system's language although that isn't allowed, so callers can't take the result
// as checked.
u32 UiLanguageDefault() {
    const u32 userLanguage = OsGetUserLanguage();
    if (UiLanguageIsAllowed(userLanguage, UI_LANGUAGE_TEXT))
        return userLanguage;
    for (u32 language = 0; language <= TextRussian; ++language)
        if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT))
            return language;
    return userLanguage;
}

// Follows the chosen text language and ignores an override. If no text is chosen yet, the value is
// 0xFFFFFFFF, which has no voices, so the system's language comes next and English last.
u32 UiLanguageDefaultAudio() {
    const u32 textLanguage = UiLanguageGetChosen(UI_LANGUAGE_TEXT);
    if (HasVoices(textLanguage))
        return textLanguage;
    const u32 userLanguage = OsGetUserLanguage();
    return HasVoices(userLanguage) ? userLanguage : u32(TextEnglish);
}

void UiLanguageResetDefaults() {
    // Text goes first, because the default audio is derived from the chosen text.
    UiLanguageSet(UiLanguageDefault(), UI_LANGUAGE_TEXT);
    UiLanguageSet(UiLanguageDefaultAudio(), UI_LANGUAGE_AUDIO);
}

// Temporarily switches to `language`. If that is already the current one, switches to `alternative` instead.
void UiLanguageOverride(u32 language, u32 alternative, u32 kind) {
    if (language == UiLanguageGet(kind))
        language = alternative;
    // If C is current, a call with (A, B) gives A; the same call again finds A current and gives
    // B. This second comparison catches an alternative that is current too.
    if (language == UiLanguageGet(kind) || !UiLanguageIsAllowed(language, kind))
        return;
    s_choices[kind].override = s32(language);
    if (kind == UI_LANGUAGE_TEXT)
        SwitchText(language, FrameLanguageFlag | (language == TextEnglish ? u32(FrameLanguageTextOnly) : 0));
}

// Returns to the languages that the player has chosen.
void UiLanguageClearOverrides() {
    for (u32 kind = 0; kind < UI_LANGUAGE_KINDS; ++kind) {
        Choice& choice = s_choices[kind];
        // An override stays in place if the chosen language isn't allowed now, or if none was
        // chosen: -1 becomes 0xFFFFFFFF, which fails Exists.
        if (choice.override == NONE || !UiLanguageIsAllowed(u32(choice.chosen), kind))
            continue;
        choice.override = NONE;
        if (kind == UI_LANGUAGE_TEXT)
            SwitchText(u32(choice.chosen), FrameLanguageFlag);
    }
}

// Selects the player's languages, or else the first ones that are available.
void UiLanguageStart() {
    // A negative preference counts as none. If no language up to TextRussian is allowed either,
    // the kind keeps what it had.
    auto setFirstAllowed = [](s32 preferred, u32 kind) {
        if (preferred >= 0 && UiLanguageTrySet(u32(preferred), kind))
            return;
        for (u32 language = 0; language <= TextRussian; ++language)
            if (UiLanguageTrySet(language, kind))
                return;
    };
    const s32 textLanguage = PrGetInt(PrIntLanguage);
    // With the flag set, audio follows the saved text preference, not the language that the text
    // may fall back to.
    const s32 audioLanguage = PrGetFlag(PrFlagLanguageAudioMatchText) ? textLanguage : PrGetInt(PrIntLanguageAudio);
    setFirstAllowed(textLanguage, UI_LANGUAGE_TEXT);
    setFirstAllowed(audioLanguage, UI_LANGUAGE_AUDIO);
}
