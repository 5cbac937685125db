#include "Base/Platform/Param.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Frame/FrInput.h"
#include "Host/HostMemory.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequests.h"
#include "Tests/Net/Conn/NetStage.h"
#include "Tests/Practice/ServerProcess.h"
#include "Tests/Ui/Player.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"

#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <unistd.h>

namespace {

// A secret that lies nowhere in memory while nobody uses it: each byte is kept with all bits turned round.
class Secret {
public:
    explicit Secret(std::string turned) : m_turned(std::move(turned)) {}

    template <typename F>
    void Use(F&& use) const {
        char16_t text[64] = {};
        for (size_t i = 0; i < m_turned.size() / 2; ++i)
            text[i] = char16_t(~(u8(m_turned[2 * i]) | u8(m_turned[2 * i + 1]) << 8));
        use(text);
        explicit_bzero(text, sizeof text);
    }

    // How often it stands in what this process can write to.
    u32 CountInMemory() const {
        // Memory comes and goes while this reads, so it is read like a file. The copy lies in pages of its own.
        constexpr size_t room = 1 << 20;
        const auto copy = static_cast<u8*>(HostPagesAlloc(room));
        const int memory = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
        const size_t overlap = m_turned.size() - 1;
        u32 count = 0;
        auto search = [&](size_t begin, size_t end) {
            for (ssize_t size; begin + overlap < end; begin += size_t(size) - overlap) {
                size = pread(memory, copy, std::min(end - begin, room), off_t(begin));
                if (size <= ssize_t(overlap))
                    return;
                const u8* last = copy + size - overlap;
                const u8 first = u8(~m_turned[0]);
                for (const u8* at = copy; (at = static_cast<const u8*>(std::memchr(at, first, size_t(last - at))));
                     ++at)
                    count += IsAt(at);
            }
        };
        std::ifstream maps("/proc/self/maps");
        for (std::string line; std::getline(maps, line);) {
            size_t begin, end;
            char access[5];
            if (sscanf(line.c_str(), "%zx-%zx %4s", &begin, &end, access) != 3 || access[0] != 'r' || access[1] != 'w')
                continue;
            search(begin, std::clamp(size_t(copy), begin, end));
            search(std::clamp(size_t(copy) + room, begin, end), end);
        }
        close(memory);
        HostPagesFree(copy, room);
        return count;
    }

private:
    bool IsAt(const u8* at) const {
        for (char byte : m_turned)
            if (u8(~*at++) != u8(byte))
                return false;
        return true;
    }
    const std::string m_turned;
};

Secret Text(std::string_view turned) {                  // letters with their bits turned round, as UTF-16
    std::string bytes;
    for (char c : turned)
        bytes += {c, '\xFF'};
    return Secret(bytes);
}

}  // namespace

TEST(Secrets, NothingOfThemStaysInMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "a sanitizer's own memory is too large to search";
#endif
    const Secret password = Text("\x8F\x9E\x8C\x8C\x88\x90\x8D\x9B\xCE\xCD\xCC");       // "password123"
    const Secret card = Text("\xCB\xCE\xCE\xCE\xCD\xCD\xCD\xCD\xCC\xCC\xCC\xCC");       // "411122223333"
    std::string turned;
    for (u32 i = 0; i < 12; ++i)
        turned += char(~(0xC3 + 29 * i));
    const Secret token(turned);                         // the practice portal's, without the account's number
    const u32 tokensOfServers = token.CountInMemory();  // which earlier tests ran in this process

    const ServerProcess servers;
    NetStage net({.otherPort = servers.Port()});
    password.Use([&](const char16_t* text) {
        EXPECT_GE(password.CountInMemory(), 1u);
        net.Do([&] { GcLoginPortal(u"ann", text, nullptr, u""); });
    });
    EXPECT_EQ(net.WaitForResult<GcLoginResult>(GcEventLogin).result, 0u);
    EXPECT_EQ(password.CountInMemory(), 0u);
    EXPECT_LE(token.CountInMemory(), tokensOfServers);

    card.Use([&](const char16_t* text) {
        GcCardPayment payment = {};
        StrCopyW(payment.cardNumber, text, 32);
        net.Do([&] { GcStorePayByCard({}, {}, payment); });
        explicit_bzero(&payment, sizeof payment);
    });
    EXPECT_EQ(net.WaitForResult<GcStorePaymentResult>(GcEventStorePaid).result, 0u);
    EXPECT_EQ(card.CountInMemory(), 0u);
    password.Use([&](const char16_t* text) { net.Do([&] { GcChangePassword(text, text); }); });
    EXPECT_EQ(net.WaitForResult<GcTextResult>(GcEventPassword).result, 0u);
    EXPECT_EQ(password.CountInMemory(), 0u);
}

TEST(Secrets, TheOptionsForgetThePassword) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "a sanitizer's own memory is too large to search";
#endif
    const Secret password = Text("\x90\x9E\x94\x88\x90\x90\x9B\xC8\xC7\xC6");       // "oakwood789"
    password.Use([&](const char16_t* text) {
        char16_t line[64] = u"-password ";
        StrAppendW(line, text, std::size(line));
        ParamParse(line);
        explicit_bzero(line, sizeof line);
        EXPECT_EQ(std::u16string_view(ParamGetString(ParamPassword)), text);
    });
    EXPECT_EQ(password.CountInMemory(), 1u);
    ParamWipePassword();
    EXPECT_EQ(password.CountInMemory(), 0u);
}

TEST(Secrets, ANumberThatWasShownWhileItWasTypedIsGoneWithItsBox) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "a sanitizer's own memory is too large to search";
#endif
    const Secret card = Text("\xCA\xCA\xCA\xCA\xCB\xCB\xCB\xCB\xCC\xCC\xCC\xCC");       // "555544443333"
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    HFrame box = 0;
    player.net.Do([&] {
        box = FrameCreate(FrameGetChild(0, 0), CTL_EDIT_SECRET, 99, UiEditBoxClass);
        FrameSetRect(box, {10, 10}, {200, 30});
        FrameSetFocus(box);
    });
    card.Use([&](const char16_t* text) { player.Type(text); });
    EXPECT_TRUE(player.WaitForText("\"3\"")) << "the last of its digits";
    player.net.Do([&] { FrameDestroy(box); });
    player.net.AdvanceTime(500);
    EXPECT_EQ(card.CountInMemory(), 0u);
}

TEST(Secrets, APasswordThatWasTypedIsGoneAfterTheLogin) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "a sanitizer's own memory is too large to search";
#endif
    const Secret password = Text("\x88\x96\x93\x93\x90\x88\xCC\xCD\xCE");           // "willow321"
    const ServerProcess servers;
    Player player(servers.Port());
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    player.Type(u"ann@practice");
    player.PressKey(EvtKeyTab);
    password.Use([&](const char16_t* text) { player.Type(text); });
    EXPECT_EQ(password.CountInMemory(), 1u);
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.net.WaitUntil([&] { return player.GetScreen() == UI_SCREEN_CHARACTERS; }));
    for (u32 tick = 0; tick < 4; ++tick)                 // the login screen fades out
        player.net.AdvanceTime(500);
    EXPECT_EQ(password.CountInMemory(), 0u);
}
