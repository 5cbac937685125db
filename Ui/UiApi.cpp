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

// Without case, user name and port, as a browser would read it.
std::string HostOf(std::string_view address) {
    if (size_t scheme = address.find("://"); scheme != address.npos)
        address.remove_prefix(scheme + 3);
    address = address.substr(0, address.find_first_of("/\\?#"));
    if (size_t user = address.rfind('@'); user != address.npos)
        address.remove_prefix(user + 1);
    address = address.substr(0, address.find(':'));
    std::string host(address);
    for (char& c : host)
        if (c >= 'A' && c <= 'Z')
            c = char(c - 'A' + 'a');
    return host;
}

}  // namespace

UiScreenKind UiApiGetScreenKind() {
    u32 kind = UI_SCREEN_NONE;
    FrameBroadcastMessage(UI_MSG_GET_SCREEN_KIND, &kind);
    return UiScreenKind(kind);
}

void UiApiOpenUrl(u32 urlId) {
    ASSERT(urlId > 0 && urlId <= URL_COUNT);
    char address[256];
    OsUrlFormat(urlId, sizeof address, address);
    UiApiOpenUrlText(address);
}

void UiApiOpenUrlText(const char* address) {
    ASSERT(address && *address);
    FrameBroadcastMessage(UI_MSG_OPEN_URL, address);
}

void UiApiOpenUrlTextW(const char16_t* address) {
    UiApiOpenUrlText(StrToUtf8(address).c_str());
}

bool UiApiIsWikiUrl(const char* address) {
    char wiki[256] = "";
    OsUrlFormat(URL_WIKI, sizeof wiki, wiki);
    const std::string host = HostOf(wiki);
    return !host.empty() && HostOf(address) == host;
}

void UiApiLogOut() {
    PrFlushOnShutdown();
    GcResetAccount();
}

void UiApiGetDistrict(u32 map, s32* region, s32* language) {
    constexpr u32 international = 19;             // kind of map
    auto isRegion = [](s32 r) { return r == REGION_INTERNATIONAL || (r >= 0 && r < REGION_COUNT); };
    *region = PrGetInt(PrIntDistrictRegion);
    if (!isRegion(*region))
        *region = isRegion(GcGetRegion()) ? GcGetRegion() : GcGetLoginRegion();
    u32 wanted = u32(PrGetInt(PrIntDistrictLanguage));
    if (LangGetDistrictLanguage(*region, wanted) != wanted)
        wanted = MsCliGetDistrictLanguage();
    if (ConstMissionGet(map).kind == international && DistrictRegionAllowed(GcGetLoginRegion(), REGION_INTERNATIONAL))
        *region = REGION_INTERNATIONAL;
    *language = s32(LangGetDistrictLanguage(*region, wanted));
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
    constexpr u32 interfaceSound = 0x2042, oneAtATime = 0x20;
    SndPlay(file, interfaceSound | (once ? oneAtATime : 0));
}
