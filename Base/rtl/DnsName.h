#pragma once
#include "Base/rtl/Types.h"

// The host name of a numbered server: prefix, number, an optional variant, and the domain from the deployment settings.

constexpr u32 DnsNameQualified = 1;    // ends in a dot, so that search domains are not tried

void DnsNameFormat(u32 domainIndex, const char16_t* prefix, u32 number, u32 variant, char16_t* out, u32 outSize,
                   u32 flags);
