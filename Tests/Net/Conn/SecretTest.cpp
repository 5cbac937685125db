/*
 * Checks that passwords, card numbers and a portal token leave the process's memory once the
 * client is done with them. Secret keeps a text with its bits inverted, lends out the plain form
 * through Use for the length of one callback, and counts plain copies by reading the process's own
 * writable mappings. The tests hand a secret to the client inside Use, let the operation finish
 * and then count. A copy that the test itself leaves behind would be counted too, so it has to be
 * wiped first.
 */
#include "Base/Platform/EdError.h"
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

// A secret text that isn't in memory while it isn't in use: all of its bits are stored inverted.
class Secret {
public:
    // Must not be empty, because CountInMemory reads the first byte and subtracts 1 from the size.
    // Use also needs whole UTF-16 units, low byte first; for counting alone, any bytes will do.
    explicit Secret(std::string inverted) : m_inverted(std::move(inverted)) {}

    template <typename F>
    void Use(F&& use) const {
        // The zeros end the text with a null as long as the secret has at most 63 characters. The
        // pointer is of use to the callback only until it returns.
        char16_t text[64] = {};
        // The stored bytes 8F FF combine to 0xFF8F, which inverts to 0x0070, the letter p.
        for (size_t i = 0; i < m_inverted.size() / 2; ++i)
            text[i] = char16_t(~(u8(m_inverted[2 * i]) | u8(m_inverted[2 * i + 1]) << 8));
        use(text);
        // The optimizer may drop a plain memset here, since text isn't read again, and this copy
        // would then be counted.
        explicit_bzero(text, sizeof text);
    }

    // Returns how often the secret occurs in the writable memory of this process.
    u32 CountInMemory() const {
        // Memory can be freed at any time, so read it like a file. The buffer has its own pages, which are skipped.
        constexpr size_t bufferSize = 1 << 20;
        const auto buffer = static_cast<u8*>(HostPagesAlloc(bufferSize));
        const int memory = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
        // Neighbouring reads share this many bytes, so a secret across their border is found, and
        // only once. A secret of 11 letters has 22 bytes and an overlap of 21: a full read of
        // 1048576 bytes tests 1048555 start positions, and the next read begins at the first
        // untested one.
        const size_t overlap = m_inverted.size() - 1;
        u32 count = 0;
        auto search = [&](size_t begin, size_t end) {
            for (ssize_t size; begin + overlap < end; begin += size_t(size) - overlap) {
                size = pread(memory, buffer, std::min(end - begin, bufferSize), off_t(begin));
                // A failed read returns -1 and ends the search of this range, as does one too
                // short to hold the secret.
                if (size <= ssize_t(overlap))
                    return;
                const u8* last = buffer + size - overlap;
                // Just this one byte is needed in plain form; IsAt compares the rest inverted.
                const u8 first = u8(~m_inverted[0]);
                const u8* candidate = buffer;
                while ((candidate = static_cast<const u8*>(std::memchr(candidate, first, size_t(last - candidate))))) {
                    count += IsAt(candidate);
                    ++candidate;
                }
            }
        };
        std::ifstream maps("/proc/self/maps");
        for (std::string line; std::getline(maps, line);) {
            size_t begin, end;
            char access[5];
            if (sscanf(line.c_str(), "%zx-%zx %4s", &begin, &end, access) != 3 || access[0] != 'r' || access[1] != 'w')
                continue;
            // Clamping cuts the buffer out of the mapping. If the buffer lies outside it, one of
            // the two ranges is empty and the other is the whole mapping.
            search(begin, std::clamp(size_t(buffer), begin, end));
            search(std::clamp(size_t(buffer) + bufferSize, begin, end), end);
        }
        close(memory);
        HostPagesFree(buffer, bufferSize);
        return count;
    }

private:
    // Inverts the memory rather than the secret, so the search doesn't create the very copy it
    // looks for.
    bool IsAt(const u8* position) const {
        for (char byte : m_inverted)
            if (u8(~*position++) != u8(byte))
                return false;
        return true;
    }
    const std::string m_inverted;
};

// Creates a secret from ASCII letters with inverted bits. It is UTF-16, like the client's strings.
Secret SecretText(std::string_view inverted) {
    std::string bytes;
    // The high byte of an ASCII letter is 0, which is FF when inverted.
    for (char c : inverted)
        bytes += {c, '\xFF'};
    return Secret(bytes);
}

}  // namespace

TEST(Secrets, AreWipedFromMemoryAfterUse) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer uses too much memory to search";
#endif
    const Secret password = SecretText("\x8F\x9E\x8C\x8C\x88\x90\x8D\x9B\xCE\xCD\xCC");       // "password123"
    const Secret card = SecretText("\xCB\xCE\xCE\xCE\xCD\xCD\xCD\xCD\xCC\xCC\xCC\xCC");       // "411122223333"
    std::string inverted;
    // Only the low byte of each sum is kept, so the plain bytes begin with C3, E0, FD, 1A.
    for (u32 i = 0; i < 12; ++i)
        inverted += char(~(0xC3 + 29 * i));
    const Secret token(inverted);                       // of the practice portal, without the number of the account
    const u32 previousTokens = token.CountInMemory();   // from practice servers of earlier tests in this process

    const ServerProcess servers;
    NetStage net({.otherPort = servers.Port()});
    password.Use([&](const char16_t* text) {
        EXPECT_GE(password.CountInMemory(), 1u);
        net.Do([&] { GcLoginPortal(u"ann", text, nullptr, u""); });
    });
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, 0u);
    EXPECT_EQ(password.CountInMemory(), 0u);
    // Old copies may disappear in the meantime, so a lower count is fine, but a higher one means a
    // new copy.
    EXPECT_LE(token.CountInMemory(), previousTokens);

    card.Use([&](const char16_t* text) {
        GcCardPayment payment = {};
        // This is another plain copy, and Use clears only its own array, so payment is wiped
        // separately below.
        StrCopyW(payment.cardNumber, text, 32);
        net.Do([&] { GcStorePayByCard({}, {}, payment); });
        explicit_bzero(&payment, sizeof payment);
    });
    EXPECT_EQ(net.WaitForResult(GcEventStorePaid).result, 0u);
    EXPECT_EQ(card.CountInMemory(), 0u);
    password.Use([&](const char16_t* text) { net.Do([&] { GcChangePassword(text, text); }); });
    EXPECT_EQ(net.WaitForResult(GcEventPassword).result, 0u);
    EXPECT_EQ(password.CountInMemory(), 0u);
}

TEST(Secrets, CommandLinePasswordCanBeWiped) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer uses too much memory to search";
#endif
    const Secret password = SecretText("\x90\x9E\x94\x88\x90\x90\x9B\xC8\xC7\xC6");       // "oakwood789"
    password.Use([&](const char16_t* text) {
        char16_t line[64] = u"-password ";
        StrAppendW(line, text, std::size(line));
        ParamParse(line);
        explicit_bzero(line, sizeof line);
        EXPECT_EQ(std::u16string_view(ParamGetString(ParamPassword)), text);
    });
    // By now text and line are wiped, so the one copy left is the stored parameter.
    EXPECT_EQ(password.CountInMemory(), 1u);
    ParamWipePassword();
    EXPECT_EQ(password.CountInMemory(), 0u);
}

// Both when the box is closed and when a crash dump is written.
TEST(Secrets, CardNumberIsWipedFromEditBox) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer uses too much memory to search";
#endif
    const Secret card = SecretText("\xCA\xCA\xCA\xCA\xCB\xCB\xCB\xCB\xCC\xCC\xCC\xCC");       // "555544443333"
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    for (const bool isCrash : {false, true}) {
        HFrame editBox = 0;
        player.net.Do([&] {
            editBox = FrameCreate(FrameGetChild(0, 0), CTL_EDIT_SECRET, 99, UiEditBoxClass);
            FrameSetRect(editBox, {10, 10}, {200, 30});
            FrameSetFocus(editBox);
        });
        card.Use([&](const char16_t* text) { player.Type(text); });
        EXPECT_TRUE(player.WaitForText("\"3\"")) << "the last digit is visible";
        EXPECT_EQ(card.CountInMemory(), 1u);
        // In the crash pass the box stays open, so writing the dump has to do the wiping.
        if (isCrash)
            EXPECT_TRUE(EdWriteMiniDump(nullptr));
        else
            player.net.Do([&] { FrameDestroy(editBox); });
        player.net.AdvanceTime(500);
        EXPECT_EQ(card.CountInMemory(), 0u) << isCrash;
    }
}

TEST(Secrets, TypedPasswordIsWipedAfterLogin) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer uses too much memory to search";
#endif
    const Secret password = SecretText("\x88\x96\x93\x93\x90\x88\xCC\xCD\xCE");           // "willow321"
    const ServerProcess servers;
    Player player(servers.Port());
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    player.Type(u"ann@practice");
    player.PressKey(EvtKeyTab);
    password.Use([&](const char16_t* text) { player.Type(text); });
    // Shows that the search does find the typed text, without which the 0 at the end would prove
    // little.
    EXPECT_EQ(password.CountInMemory(), 1u);
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.net.WaitUntil([&] { return player.GetScreen() == UI_SCREEN_CHARACTERS; }));
    player.AdvanceTime(2000, 500);                       // the login screen fades out
    EXPECT_EQ(password.CountInMemory(), 0u);
}
