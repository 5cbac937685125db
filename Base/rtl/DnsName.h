#pragma once
#include "Base/rtl/Types.h"

// Formats the host name of a numbered server, such as File7.2.example.com: prefix, number, variant (left out if it is
// 1) and the domain from the deployment settings.

constexpr u32 DnsNameQualified = 1;    // the name ends in a dot, so that search domains are not tried

void DnsNameFormat(u32 domainIndex, const char16_t* prefix, u32 number, u32 variant, char16_t* name, u32 capacity,
                   u32 flags);
