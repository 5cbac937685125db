#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Rules for the names that players type, and for the characters in chat lines. Capacities and lengths are in UTF-16
// units. Capacities include the terminator.

enum GmNameType : u32 { GM_NAME_CHARACTER, GM_NAME_GUILD, GM_NAME_GUILD_TAG, GM_NAME_ACCOUNT = 4 };
enum GmNameScript : u32 {                         // the letters that a name is written in
    GM_SCRIPT_CHINESE, GM_SCRIPT_KOREAN, GM_SCRIPT_LATIN, GM_SCRIPT_JAPANESE, GM_SCRIPT_LATIN_IN_ASIA, GM_SCRIPT_COUNT,
};

// Removes outer spaces, collapses inner ones and replaces full-width ASCII with normal characters. Returns the new
// length.
u32  GmNameNormalize(char16_t* name);
bool GmNameCharAllowed(char16_t c, u32 type);     // in a name in any script

enum GmEmailResult : u32 {
    GM_EMAIL_VALID = 0, GM_EMAIL_NO_ADDRESS = 27, GM_EMAIL_BAD_CHARACTER = 28, GM_EMAIL_TOO_LONG = 30,
};
enum : u32 {
    GM_EMAIL_ANY_HOST = 0x2,                      // "name@host" is enough, without a dot
    GM_EMAIL_BACKSLASH = 0x4,                     // a backslash can be used instead of the at sign
};
// `marked` receives a copy with "#" instead of each invalid character.
GmEmailResult GmNameValidateEmail(char16_t* marked, const char16_t* text, u32 capacity, u32 flags);

// The rules that a name breaks.
enum : u32 {
    GM_RULE_TOO_LONG = 0x1, GM_RULE_TOO_SHORT = 0x2, GM_RULE_OUTER_BLANKS = 0x4, GM_RULE_BLANKS_IN_A_ROW = 0x8,
    GM_RULE_CHARACTERS = 0x30, GM_RULE_SERVER = 0x40,
};
struct GmNameLimits { u32 minimum, maximum; };
GmNameLimits NameGetLengthLimits(u32 type, u32 script);
u32  NameGetRuleSet(u32 type, u32 script);
std::span<const GmNameScript> NameGetScripts(u32 type, s32 loginRegion);      // never empty
// The rules that the name breaks, and their number. Those in GM_RULE_CHARACTERS count as one.
struct GmNameVerdict { u32 failedRules, count; };
GmNameVerdict NameValidate(u32 type, char16_t* marked, const char16_t* text, u32 capacity, u32 script);

// Extracts the player's name from a displayed name, which can end with a title in brackets. The result has at most 20
// units.
void ChatNormalizeName(char16_t* name, const char16_t* displayName, u32 capacity);

// The reasons why a chat text is refused: it is too long for the buffer, or has characters that the region doesn't
// allow.
enum : u32 { CHAT_TEXT_CUT = 0x1, CHAT_TEXT_ASIAN = 0x2, CHAT_TEXT_OTHER = 0x4, CHAT_TEXT_CONTROL = 0x8 };
constexpr u32 CHAT_TEXT_REFUSED = 138;
// Returns 0 or CHAT_TEXT_REFUSED. `marked` receives a copy with "#" instead of each character that the region doesn't
// allow, and `flags` the reasons for a refusal.
u32  ChatTextCheck(char16_t* marked, const char16_t* text, u32 capacity, u32 region, bool unrestricted, u32* flags);
