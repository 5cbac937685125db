#include "Base/Platform/OsUrl.h"
#include "Base/Platform/Deploy.h"
#include "Base/rtl/Str.h"
#include "Host/HostShell.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace {

// The first part of each site's host name. The settings contain the host name of the game's site, which begins with
// GAME. The other sites have their own first part in its place.
constexpr char GAME[] = "www", WIKI[] = "wiki", ACCOUNT[] = "account", HELP[] = "help", GAME_HELP[] = "gamehelp",
               STORE[] = "store", SECURE[] = "secure", PUBLISHER_HELP[] = "support", EUROPE_HELP[] = "support-eu",
               JAPAN[] = "account-jp", OTHER_GAME[] = "othergame";

enum class Kind {
    Page,           // the page with this path
    Language,       // the site's page in the user's language
    News,           // an article of the game's news, with this id
    Article,        // an article of the help centre
    Wiki,           // the wiki page that the argument names, or else this one
    Password,       // help with a lost password, which depends on the language
};

struct Entry {
    Kind kind;
    const char* site;
    const char* text;
};

constexpr Entry ENTRIES[] = {
    /*  1 */ {Kind::Article, HELP, "3d-init-failure"},
    /*  2 */ {Kind::Article, HELP, "unsupported-hardware"},
    /*  3 */ {Kind::Wiki, WIKI, "List_of_fansites"},
    /*  4 */ {Kind::Language, GAME, ""},
    /*  5 */ {Kind::Wiki, WIKI, "Category:Guides"},
    /*  6 */ {Kind::Article, HELP, "graphics-driver-failure"},
    /*  7 */ {Kind::Article, HELP, "hardware-failure"},
    /*  8 */ {Kind::Article, HELP, "networknews"},
    /*  9 */ {Kind::Article, HELP, "new-player-faq"},
    /* 10 */ {Kind::Page, ACCOUNT, "/"},
    /* 11 */ {Kind::Page, ACCOUNT, "/password-reset"},
    /* 12 */ {Kind::Page, ACCOUNT, "/modals/change-pw"},
    /* 13 */ {Kind::Article, HELP, "blocked-region"},
    /* 14 */ {Kind::Article, HELP, "gold-buying"},
    /* 15 */ {Kind::Page, GAME_HELP, "/hc/en-us/articles/360001804087"},
    /* 16 */ {Kind::Article, HELP, "open-proxy"},
    /* 17 */ {Kind::Page, GAME_HELP, "/hc"},
    /* 18 */ {Kind::Password, nullptr, nullptr},
    /* 19 */ {Kind::Wiki, WIKI, "Game_updates"},
    /* 20 */ {Kind::Wiki, WIKI, "Main_Page"},
    /* 21 */ {Kind::News, GAME, "2"},
    /* 22 */ {Kind::News, GAME, "4"},
    /* 23 */ {Kind::News, GAME, "5"},
    /* 24 */ {Kind::News, GAME, "1"},
    /* 25 */ {Kind::News, GAME, "3"},
    /* 26 */ {Kind::Page, GAME, "/support/account_create-chs.html"},
    /* 27 */ {Kind::Page, GAME, "/support/account_create-jpn.html"},
    /* 28 */ {Kind::Page, GAME, "/support/account_create-kr.html"},
    /* 29 */ {Kind::Page, STORE, "/"},
    /* 30 */ {Kind::Page, GAME, "/support/account_create-cht.html"},
    /* 31 */ {Kind::Page, GAME, "/support/account_edit-chs.html"},
    /* 32 */ {Kind::Page, GAME, "/support/account_edit-jpn.html"},
    /* 33 */ {Kind::Page, SECURE, "/cgi-bin/accountManagement.pl"},
    /* 34 */ {Kind::Page, GAME, "/support/account_edit-ventaro.html"},
    /* 35 */ {Kind::Page, GAME, "/support/account_edit-cht.html"},
    /* 36 */ {Kind::Page, GAME, "/support/account_edit_password-cht.html"},
    /* 37 */ {Kind::Page, SECURE, "/login"},
    /* 38 */ {Kind::Page, OTHER_GAME, "/"},
    /* 39 */ {Kind::Article, HELP, "articles/115015910888-Error-Code-45"},
    /* 40 */ {Kind::News, GAME, "11"},
    /* 41 */ {Kind::News, GAME, "12"},
    /* 42 */ {Kind::News, GAME, "13"},
    /* 43 */ {Kind::News, GAME, "14"},
    /* 44 */ {Kind::News, GAME, "15"},
    /* 45 */ {Kind::News, GAME, "16"},
    /* 46 */ {Kind::News, GAME, "17"},
    /* 47 */ {Kind::News, GAME, "18"},
    /* 48 */ {Kind::Page, STORE, "/"},
    /* 49 */ {Kind::News, GAME, "20"},
    /* 50 */ {Kind::News, GAME, "21"},
    /* 51 */ {Kind::News, GAME, "23"},
};
constexpr u32 SEARCH_ENTRY = 20;

constexpr const char* LANGUAGES[] = {"en", "kr", "fr", "de", "it", "es", "cht", "chs", "jpn", "pl", "ru"};
u32 s_language = ~0u;

const char* GetLanguageCode() {
    ASSERT(s_language < std::size(LANGUAGES));
    return LANGUAGES[s_language];
}

Entry GetPasswordHelp() {
    switch (s_language) {
    case 2:  return {Kind::Page, EUROPE_HELP, "/cgi-bin/ombrixeurope_fr.cfg/php/enduser/std_adp.php?p_faqid=5215"};
    case 3:  return {Kind::Page, EUROPE_HELP, "/cgi-bin/ombrixeurope_de.cfg/php/enduser/std_adp.php?p_faqid=2536"};
    case 4:  return {Kind::Page, EUROPE_HELP, "/cgi-bin/ombrixeurope_it.cfg/php/enduser/std_adp.php?p_faqid=2482"};
    case 5:  return {Kind::Page, EUROPE_HELP, "/cgi-bin/ombrixeurope_es.cfg/php/enduser/std_adp.php?p_faqid=5235"};
    case 8:  return {Kind::Page, JAPAN, "/account/forget_pw.aspx"};
    default: return {Kind::Page, PUBLISHER_HELP, "/cgi-bin/ombrix.cfg/php/enduser/std_adp.php?p_faqid=4401"};
    }
}

std::string FormatPath(const Entry& entry, const char* argument) {
    switch (entry.kind) {
    case Kind::Language: return StrFormat("/%s", GetLanguageCode());
    case Kind::News:     return StrFormat("/herald/default.php?id=%s&lang=%s", entry.text, GetLanguageCode());
    case Kind::Article:  return StrFormat("/hc/%s/%s", s_language == 0 ? "en-us" : GetLanguageCode(), entry.text);
    case Kind::Wiki:     return StrFormat("/wiki/%s", *argument ? argument : entry.text);
    default:             return entry.text;
    }
}

std::string GetHostName(const char* site) {
    std::string host = StrToUtf8(DeployGet(Deploy::WebHost));
    if (site == GAME)
        return host;
    if (host.starts_with("www."))
        host.erase(0, 4);
    return site + ("." + host);
}

bool IsAllowedInUrl(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

} // namespace

void OsUrlSetLanguage(u32 language) {
    s_language = language < std::size(LANGUAGES) ? language : 0;
}

void OsUrlFormat(u32 entry, u32 n, char* out) {
    OsUrlFormatEx(entry, "", n, out);
}

void OsUrlFormatEx(u32 entry, const char* argument, u32 n, char* out) {
    ASSERT(entry >= 1 && entry <= std::size(ENTRIES) && argument && n && out);
    const Entry page = ENTRIES[entry - 1].kind == Kind::Password ? GetPasswordHelp() : ENTRIES[entry - 1];
    ASSERT(!*argument || page.kind == Kind::Wiki);
    const std::string scheme = StrToUtf8(DeployGet(Deploy::WebScheme));
    const std::string address = scheme + "://" + GetHostName(page.site) + FormatPath(page, argument);
    StrCopy(out, address.c_str(), n);
}

void OsUrlFormatSearch(const char16_t* text, u32 n, char* out) {
    ASSERT(text && *text);
    OsUrlFormatEx(SEARCH_ENTRY, "?search=", n, out);
    const u32 length = u32(StrLen(out));
    OsUrlEscape(out + length, StrToUtf8(text).c_str(), n - length);
}

// Returns the number of bytes of the UTF-8 character that begins with this one. For a byte inside a character, returns
// 1: its highest bits are 10, and the number of leading ones is the result.
static u32 GetUtf8Length(char firstByte) {
    return u32(std::max(std::countl_one(u8(firstByte)), 1));
}

void OsUrlEscape(char* out, const char* text, u32 n) {
    ASSERT(out && text && n);
    for (char* end = out + n; *text; ++text) {
        const u32 escapedSize = IsAllowedInUrl(*text) || *text == ' ' ? 1 : 3;
        // At the start of a character, check that all of its bytes fit, so that the text isn't cut inside one. For the
        // other bytes of a character, GetUtf8Length returns 1.
        const u32 neededSize = escapedSize * GetUtf8Length(*text);
        if (end - out <= std::ptrdiff_t(neededSize))        // one more byte is for the terminator
            break;
        if (escapedSize == 1)
            *out = *text == ' ' ? '+' : *text;
        else
            StrPrintf(out, escapedSize + 1, "%%%02X", u32(u8(*text)));
        out += escapedSize;
    }
    *out = 0;
}

void OsUrlOpen(u32 entry) {
    char address[256];
    OsUrlFormat(entry, sizeof address, address);
    OsShellOpen(address);
}

bool OsShellOpen(const char* address) {
    ASSERT(address && *address);
    return HostShellOpen(address);
}

bool OsShellOpenW(const char16_t* path) {
    ASSERT(path && *path);
    return HostShellOpenFile(path);
}
