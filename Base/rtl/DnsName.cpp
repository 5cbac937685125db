#include "Base/rtl/DnsName.h"

#include "Base/Platform/Deploy.h"
#include "Base/rtl/Str.h"

void DnsNameFormat(u32 domainIndex, const char16_t* prefix, u32 number, u32 variant, char16_t* name, u32 capacity,
                   u32 flags) {
    ASSERT(domainIndex == 0);    // there is only one domain
    char16_t suffix[4] = u"";
    if (variant != 1)
        StrPrintfW(suffix, std::size(suffix), u".%u", variant);
    StrPrintfW(name, capacity, u"%s%u%s.%s.%s%s", prefix, number, suffix, DeployGet(Deploy::ServerDomain),
               DeployGet(Deploy::ServerTopLevel), flags & DnsNameQualified ? u"." : u"");
}
