#include "Base/Platform/Deploy.h"

#include "Host/HostSettings.h"

#include <array>
#include <string>

namespace {

constexpr u32 COUNT = u32(Deploy::Count);

// The names in the settings store, and the built-in values.
constexpr struct {
    const char16_t* name;
    const char16_t* value;
} VALUES[COUNT] = {
    {u"ServerDomain", u"practice"},
    {u"ServerTopLevel", u"localhost"},
    {u"UpdateKey", u""},
    {u"ExchangeBlock", u""},
    {u"MixConstants", u""},
    {u"PaymentKey", u""},
    {u"WebScheme", u"https"},
    {u"WebHost", u"www.practice.localhost"},
    {u"PhoneHost", u""},
    {u"MailRelay", u""},
};

std::array<std::u16string, COUNT> ReadAll() {
    std::array<std::u16string, COUNT> values;
    for (u32 i = 0; i < COUNT; ++i)
        values[i] = VALUES[i].value;
    for (HostHive hive : {HostHive::Machine, HostHive::User}) {
        HostKey* key = HostKeyOpen(hive, u"Software\\Quillmark\\Tolvane", false, false);
        if (!key)
            continue;
        char16_t text[2048];
        for (u32 i = 0; i < COUNT; ++i)
            if (HostKeyGetText(key, VALUES[i].name, text, u32(std::size(text))))
                values[i] = text;
        HostKeyClose(key);
    }
    return values;
}

}

const char16_t* DeployGet(Deploy value) {
    ASSERT(value < Deploy::Count);
    static const std::array<std::u16string, COUNT> values = ReadAll();
    return values[u32(value)].c_str();
}
