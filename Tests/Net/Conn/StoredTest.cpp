#include "Base/compress/CmpApi.h"
#include "Base/rtl/Crc.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcStored.h"
#include "Tests/Net/Conn/NetStage.h"

namespace {

constexpr u32 FILTER_FILE = 10;

std::string Stored(u32 id, u8 stream) {
    const HandlePtr<HFile> file(FileOpenInArchive(nullptr, id, stream, ExeFileLoad));
    if (!file)
        return "";
    u32 size;
    void* data = FileLoad(file.get(), &size);
    const std::string content(static_cast<char*>(data), size);
    FileFreeLoaded(file.get(), data);
    return content;
}

std::string Packed(const std::string& text, u32 crc, u32 size) {
    std::string packed(text.size() + 8, 0);
    u32 packedSize = u32(text.size());
    if (packedSize)
        CmpCompress(&packed[8], &packedSize, text.data(), packedSize, nullptr, 0, 0);
    packed.resize(8 + packedSize);
    std::memcpy(&packed[0], &size, 4);
    std::memcpy(&packed[4], &crc, 4);
    return packed;
}

}  // namespace

TEST(Stored, TheChatFilterIsReplacedOnlyByAWholeOne) {
    NetStage net;
    std::string text = "[ChatFilter]\r\n";
    for (u32 i = 0; i < 500; ++i)
        text += StrFormat("word%u=Censor\r\n", i);
    const u32 crc = Crc32(0, text.data(), text.size());
    auto receive = [&](const std::string& file) {
        constexpr size_t pieceSize = 100;
        std::vector<u8> held;
        net.Do([&] {
            for (size_t at = 0; at < file.size(); at += pieceSize) {
                const std::string piece = file.substr(at, pieceSize);
                GcChatFilterReceive(held, {reinterpret_cast<const u8*>(piece.data()), piece.size()});
            }
            GcChatFilterReceive(held, {});
            EXPECT_EQ(GcGetChatFilterState(), 0);
        });
        return Stored(FILTER_FILE, 0);
    };
    const std::string good = Packed(text, crc, u32(text.size()));
    EXPECT_EQ(receive(good), text);
    net.Do([&] { EXPECT_EQ(GcChatFilterCrc(), crc); });
    EXPECT_EQ(receive(Packed(text, crc + 1, u32(text.size()))), text);
    EXPECT_EQ(receive(good.substr(0, good.size() / 2)), text);
    EXPECT_EQ(receive(Packed(text, crc, 40000)), text);
    EXPECT_EQ(receive(Packed(text, crc, 10)), text);                    // more comes than is announced
    EXPECT_EQ(receive(good + std::string(100'000, 'x')), text);
    EXPECT_EQ(receive("short"), text);
    EXPECT_EQ(receive(Packed("", 0, 0)), "");
    net.Do([&] { EXPECT_EQ(GcChatFilterCrc(), 0u); });
}

TEST(Stored, TheClientKnowsItselfAndItsServerAgain) {
    NetStage net;
    net.LogIn();
    net.WaitForEvent(GcEventLogin);
    const std::string identity = Stored(2, 1), address = Stored(2, 2);
    if (identity.empty())
        GTEST_SKIP() << "the id was asked for before, in the same process";
    ASSERT_EQ(identity.size(), 24u);
    EXPECT_EQ(identity.substr(0, 16), std::string(reinterpret_cast<const char*>(GcGetClientId()), 16));
    EXPECT_EQ(identity[16], 1);
    ASSERT_EQ(address.size(), 28u);
    const HostAddress server = net.server.Address();
    EXPECT_EQ(address.substr(0, 24), std::string(reinterpret_cast<const char*>(&server), 24));
}
