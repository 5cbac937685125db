/*
 * Formats server names with and without a variant and a final dot. A size of 8 leaves room for
 * seven characters and the terminator.
 */
#include "Base/rtl/DnsName.h"

#include <gtest/gtest.h>

TEST(DnsName, FormatsNamesOfNumberedServers) {
    struct { u32 variant, flags, size; std::u16string name; } cases[] = {
        {1, 0, 64, u"File7.practice.localhost"},
        {2, DnsNameQualified, 64, u"File7.2.practice.localhost."},
        {1, 0, 8, u"File7.p"},
    };
    for (const auto& c : cases) {
        char16_t name[64];
        DnsNameFormat(0, u"File", 7, c.variant, name, c.size, c.flags);
        EXPECT_EQ(name, c.name);
    }
}
