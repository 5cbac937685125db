/*
 * Lets windows ask for the current screen, open web pages, log out, play sounds and find the
 * player's district, without knowing which window does the work. Questions and requests about
 * screens and pages go out through NotifyWindows. The three functions that open a page all end in
 * UiApiOpenUrlText, which only sends the address on.
 */
#include "Ui/UiApi.h"
#include "Base/Platform/OsUrl.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Sound/Snd.h"
#include "Game/Client/Lang.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GcAccount.h"

#include <string>
#include <string_view>

namespace {

constexpr u32 URL_COUNT = 51;
constexpr u32 URL_WIKI = 20;

// Returns the host of an address as a browser would read it: in lower case, without user name and port.
std::string GetHost(std::string_view address) {
    if (size_t schemeEnd = address.find("://"); schemeEnd != address.npos)
        address.remove_prefix(schemeEnd + 3);
    // The path goes first, so that an '@' or ':' in it isn't taken for the end of a user name or
    // the start of a port. "user@HOST:80/a:b" becomes "host".
    address = address.substr(0, address.find_first_of("/\\?#"));
    if (size_t userEnd = address.rfind('@'); userEnd != address.npos)
        address.remove_prefix(userEnd + 1);
    address = address.substr(0, address.find(':'));
    std::string host(address);
    for (char& c : host)
        if (c >= 'A' && c <= 'Z')
            c = char(c - 'A' + 'a');
    return host;
}

bool IsValidRegion(s32 region) {
    // REGION_INTERNATIONAL is tested by itself, because the range from 0 need not contain it.
    return region == REGION_INTERNATIONAL || (region >= 0 && region < REGION_COUNT);
}

// Returns the region that the player has chosen or, without a valid choice, the one of the account.
s32 GetPreferredRegion() {
    const s32 storedRegion = PrGetInt(PrIntDistrictRegion);
    if (IsValidRegion(storedRegion))
        return storedRegion;
    return IsValidRegion(GcGetRegion()) ? GcGetRegion() : GcGetLoginRegion();
}

}  // namespace

UiScreenKind UiApiGetScreenKind() {
    UiScreenKind kind = UI_SCREEN_NONE;
    // The windows answer through the reference. Without an answer, the kind stays UI_SCREEN_NONE.
    NotifyWindows(UI_MSG_GET_SCREEN_KIND, kind);
    return kind;
}

void UiApiOpenUrl(u32 urlId) {
    ASSERT(urlId > 0 && urlId <= URL_COUNT);
    char address[256];
    OsUrlFormat(urlId, sizeof address, address);
    UiApiOpenUrlText(address);
}

void UiApiOpenUrlText(const char* address) {
    ASSERT(address && *address);
    NotifyWindows(UI_MSG_OPEN_URL, address);
}

void UiApiOpenUrlTextW(const char16_t* address) {
    // The converted text only exists until this call returns, so a receiver that needs the address
    // later must copy it.
    UiApiOpenUrlText(StrToUtf8(address).c_str());
}

bool UiApiIsWikiUrl(const char* address) {
    char wikiAddress[256] = "";
    OsUrlFormat(URL_WIKI, sizeof wikiAddress, wikiAddress);
    const std::string wikiHost = GetHost(wikiAddress);
    // Without the first test, an address without a host would match a wiki address that couldn't
    // be formatted.
    return !wikiHost.empty() && GetHost(address) == wikiHost;
}

void UiApiLogOut() {
    PrFlushOnShutdown();
    GcResetAccount();
}

// Chooses the district that the player would enter on this map.
void UiApiGetDistrict(u32 map, s32* region, s32* language) {
    // The region determines which languages exist.
    *region = GetPreferredRegion();
    u32 preferredLanguage = u32(PrGetInt(PrIntDistrictLanguage));
    const bool existsInRegion = LangGetDistrictLanguage(*region, preferredLanguage) == preferredLanguage;
    if (!existsInRegion)
        preferredLanguage = MsCliGetDistrictLanguage();

    // International maps only have districts in the international region.
    const bool isInternational = ConstMissionGet(map).kind == MAP_KIND_INTERNATIONAL;
    // The region can change here after the language was checked, so the language is looked up once
    // more for the final region.
    if (isInternational && DistrictRegionAllowed(GcGetLoginRegion(), REGION_INTERNATIONAL))
        *region = REGION_INTERNATIONAL;
    *language = s32(LangGetDistrictLanguage(*region, preferredLanguage));
}

u32 UiApiGetRegionTextId(s32 region) {
    switch (region) {
    case REGION_INTERNATIONAL: return 2575;
    case REGION_AMERICA: return 2576;
    case REGION_KOREA: return 2580;
    case REGION_EUROPE: return 2578;
    case REGION_TAIWAN: return 2581;
    case REGION_JAPAN: return 2579;
    case REGION_CHINA_ONE:
    case REGION_CHINA_TWO: return 2577;
    default: return TextIdNone;
    }
}

void UiPlaySound(const char16_t* file, bool once) {
    SndPlay(file, SND_UI | SND_NO_HANDLE | SND_HAS_PRIORITY | (once ? u32(SND_ONCE) : 0));
}
