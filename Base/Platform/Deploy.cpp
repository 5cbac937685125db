/*
 * Serves each setting as text from a cache that the first DeployGet fills: the built-in values
 * first, then what the machine's and the user's keys hold. DeployGetBytes decodes the cached text
 * anew on each call. DeployIsSetting looks at the names in the table alone, so it neither fills
 * the cache nor opens the store.
 */
#include "Base/Platform/Deploy.h"

#include "Base/rtl/Str.h"
#include "Host/HostSettings.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <string>

namespace {

constexpr u32 COUNT = u32(Deploy::Count);

// The names in the settings store, and the built-in values.
constexpr struct {
    // Rows are matched to Deploy by position, so both must keep the same order. A missing row
    // would leave null pointers at the end, which ReadSettings can't copy.
    const char16_t* name;
    const char16_t* value;
} SETTINGS[COUNT] = {
    {u"ServerDomain", u"practice"},
    {u"ServerTopLevel", u"localhost"},
    {u"UpdateKey", u""},
    {u"ExchangeBlock",
     u"0100000004000000477a1ea4b0b94af57e7154805ba18d9a141a2b59a44f6f490a9afe077f15fd18586e5dffaa656efa"
     u"bd249e1cbdcf9ab64d264c7ed979ac8db49682dc6d4146fa3b919c05726b19bb4aeb97b22a1d843e96ff5674a66354a4"
     u"3b88d34bfbdd3f8e569280d0cf4b78f3b5e2765a69b1b3e3a330e889347242979dad86e60e5a07a5"},
    {u"MixConstants",
     u"0x91002BEF 0xB9A9B44F 0x24977D17 0x818E4BE8 0x1732F01B 0x5B2A984A 0xDF2795B8 0x7BA14D37 0xD93335AB 0xB66043DD"},
    {u"PaymentKey",
     u"e5d8df523276f666e0aefb0121d2efa42fe49a41191e80213317fae79e813514841910788b6a9416e5f5a6f360512d76"
     u"9fbb4c5f35b89be0c514b8c78c43674d162196add1a031b02445a760da8d3c089c6d727184b5b0c329f5afe3659393d2"
     u"d5fdaa96560bc2bad610d8e7b496be002b8a70cdf2893223964c8da806df0b160dde486b704325683956617b047d5260"
     u"6de0c7aa5c95e2baae068e8e94e74492b4f38640f855c25ce7753cfb9f77c2ced3f7a6fcbfa221691f4621f22cb60695"
     u"655e86b34cc25166b992fe123fad827c7bb820c59af175d37ff49ed43279ae5405b351a8af5aa4436c239e93565dfb51"
     u"fb591749c1c7e05567193874375110f6"},
    {u"WebScheme", u"https"},
    {u"WebHost", u"www.practice.localhost"},
    {u"PhoneHost", u""},
    {u"MailRelay", u""},
    {u"FirstRetailer", u""},
    {u"SecondRetailer", u""},
};

std::array<std::u16string, COUNT> ReadSettings() {
    std::array<std::u16string, COUNT> values;
    for (u32 i = 0; i < COUNT; ++i)
        values[i] = SETTINGS[i].value;
    // The user's settings override those of the machine.
    for (HostHive hive : {HostHive::Machine, HostHive::User}) {
        HostKey* key = HostKeyOpen(hive, u"Software\\Quillmark\\Tolvane", false, false);
        if (!key)
            continue;
        char16_t text[2048];
        // A name that can't be read from this key keeps the value found so far.
        for (u32 i = 0; i < COUNT; ++i)
            if (HostKeyGetText(key, SETTINGS[i].name, text, u32(std::size(text))))
                values[i] = text;
        HostKeyClose(key);
    }
    return values;
}

}

const char16_t* DeployGet(Deploy value) {
    ASSERT(value < Deploy::Count);
    // Filled once, even if several threads call at the same time, and not changed afterwards, so
    // callers may keep the pointers.
    static const std::array<std::u16string, COUNT> values = ReadSettings();
    return values[u32(value)].c_str();
}

bool DeployIsSetting(const char16_t* name) {
    return std::ranges::any_of(SETTINGS, [=](const auto& value) { return StrCompareNIW(value.name, name) == 0; });
}

// When this returns false, `out` may already hold some decoded bytes.
bool DeployGetBytes(Deploy value, void* out, u32 size) {
    const std::string text = StrToUtf8(DeployGet(value));
    auto bytes = static_cast<u8*>(out);
    // 136 bytes need exactly 272 digits. This also keeps the reads below inside the text.
    if (text.size() != size_t(size) * 2)
        return false;
    for (u32 i = 0; i < size; ++i) {
        const char* digits = &text[i * 2];
        // Both characters must be digits: "4g" stops after the "4" and is rejected.
        if (std::from_chars(digits, digits + 2, bytes[i], 16).ptr != digits + 2)
            return false;
    }
    return true;
}
