/*
 * Checks what the client stores in its archive: a chat filter that arrives in pieces and replaces
 * the old one only if it is valid, and the client id and server address after a login.
 * MakeFilterFile builds good and forged downloads, the receive lambda feeds them to the client,
 * and LoadStored reads back the result.
 */
#include "Base/compress/CmpApi.h"
#include "Base/rtl/Crc.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcStored.h"
#include "Tests/Net/Conn/NetStage.h"

namespace {

constexpr u32 FILTER_FILE = 10;

// A missing file and an empty one both give an empty string. The content is copied before
// FileFreeLoaded releases the data.
std::string LoadStored(u32 id, u8 stream) {
    const HandlePtr<HFile> file(FileOpenInArchive(nullptr, id, stream, ExeFileLoad));
    if (!file)
        return "";
    u32 size;
    void* data = FileLoad(file.get(), &size);
    const std::string content(static_cast<char*>(data), size);
    FileFreeLoaded(file.get(), data);
    return content;
}

// Returns a file as the server sends it: the size and the checksum from the arguments, then the compressed text.
std::string MakeFilterFile(const std::string& text, u32 crc, u32 size) {
    constexpr size_t headerSize = 8;
    std::string file(text.size() + headerSize, 0);
    // Goes in as the room for the compressed bytes, which is the length of the text, and comes out
    // as the number used. An empty text skips the compression and leaves just the header.
    u32 compressedSize = u32(text.size());
    if (compressedSize)
        CmpCompress(&file[headerSize], &compressedSize, text.data(), compressedSize, nullptr, 0, 0);
    file.resize(headerSize + compressedSize);
    std::memcpy(&file[0], &size, 4);
    std::memcpy(&file[4], &crc, 4);
    return file;
}

}  // namespace

TEST(StoredData, KeepsOldChatFilterIfNewOneIsInvalid) {
    NetStage net;
    std::string text = "[ChatFilter]\r\n";
    for (u32 i = 0; i < 500; ++i)
        text += StrFormat("word%u=Censor\r\n", i);
    const u32 crc = Crc32(0, text.data(), text.size());
    auto receive = [&](const std::string& file) {
        constexpr size_t pieceSize = 100;
        std::vector<u8> received;
        net.Do([&] {
            for (size_t offset = 0; offset < file.size(); offset += pieceSize) {
                const std::string piece = file.substr(offset, pieceSize);
                GcChatFilterReceive(received, {reinterpret_cast<const u8*>(piece.data()), piece.size()});
            }
            // The empty piece marks the end of the download.
            GcChatFilterReceive(received, {});
            EXPECT_EQ(GcGetChatFilterState(), 0);
        });
        return LoadStored(FILTER_FILE, 0);
    };
    const std::string validFile = MakeFilterFile(text, crc, u32(text.size()));
    // The valid file goes first, because the bad ones need a stored filter to leave untouched. The
    // empty one goes last, because it is valid and replaces the filter.
    EXPECT_EQ(receive(validFile), text);
    net.Do([&] { EXPECT_EQ(GcChatFilterCrc(), crc); });
    EXPECT_EQ(receive(MakeFilterFile(text, crc + 1, u32(text.size()))), text);
    EXPECT_EQ(receive(validFile.substr(0, validFile.size() / 2)), text);
    // The text has 7904 bytes, 14 for the heading and 7890 for the 500 words, so the header claims
    // too much.
    EXPECT_EQ(receive(MakeFilterFile(text, crc, 40000)), text);
    EXPECT_EQ(receive(MakeFilterFile(text, crc, 10)), text);      // longer than the header says
    EXPECT_EQ(receive(validFile + std::string(100'000, 'x')), text);
    EXPECT_EQ(receive("short"), text);
    EXPECT_EQ(receive(MakeFilterFile("", 0, 0)), "");
    net.Do([&] { EXPECT_EQ(GcChatFilterCrc(), 0u); });
}

TEST(StoredData, IncludesClientIdAndServerAddress) {
    NetStage net;
    net.LogIn();
    net.WaitForEvent(GcEventLogin);
    const std::string identity = LoadStored(2, 1), address = LoadStored(2, 2);
    if (identity.empty())
        GTEST_SKIP() << "an earlier test in this process has already created the id";
    // Asserted rather than expected, because the lines below index up to byte 16.
    ASSERT_EQ(identity.size(), 24u);
    EXPECT_EQ(identity.substr(0, 16), std::string(reinterpret_cast<const char*>(GcGetClientId()), 16));
    EXPECT_EQ(identity[16], 1);
    ASSERT_EQ(address.size(), 28u);
    const HostAddress server = net.server.Address();
    EXPECT_EQ(address.substr(0, 24), std::string(reinterpret_cast<const char*>(&server), 24));
}
