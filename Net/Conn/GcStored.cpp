#include "Net/Conn/GcStored.h"

#include "Base/Platform/OsUser.h"
#include "Base/compress/CmpApi.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcRequest.h"

#include <cstring>

namespace {

constexpr u32 IDENTITY_FILE = 2, CHAT_FILTER_FILE = 10;
constexpr u8 CLIENT_ID_STREAM = 1, AUTH_ADDRESS_STREAM = 2;

struct ClientId {
    u8  id[16];
    u32 creations;                      // how many ids have been created for this archive
    u32 computer;                       // a hash of its name
};
static_assert(sizeof(ClientId) == 24);

struct StoredAddress {
    HostAddress address;
    u32 seconds;                        // since 2001
};
static_assert(sizeof(StoredAddress) == 28);

std::vector<u8> LoadContent(HFile file) {
    u32 size;
    void* data = FileLoad(file, &size);
    std::vector<u8> content(static_cast<u8*>(data), static_cast<u8*>(data) + size);
    FileFreeLoaded(file, data);
    return content;
}

// Returns false if the record is missing or has the wrong size.
template <typename T>
bool LoadRecord(u8 stream, T& record) {
    HandlePtr<HFile> file;
    if (FileHasDefaultArchive())
        file.reset(FileOpenInArchive(nullptr, IDENTITY_FILE, stream, ExeFileLoad));
    const std::vector<u8> content = file ? LoadContent(file.get()) : std::vector<u8>();
    if (content.size() != sizeof record)
        return false;
    std::memcpy(&record, content.data(), sizeof record);
    return true;
}

void Store(u32 fileId, u8 stream, const void* data, u32 size) {
    HandlePtr<HFile> file;
    if (FileHasDefaultArchive())
        file.reset(FileOpenInArchive(nullptr, fileId, stream, ExeFileWrite));
    if (file)
        FileWrite(file.get(), data, size);
}

// Returns the stored id. If the archive has been moved to another computer, creates a new id, but only the first two
// times.
ClientId LoadOrCreateClientId() {
    constexpr u32 maxCreations = 3;                 // the first id and two new ones
    char16_t computerName[256];
    OsGetComputerName(std::size(computerName), computerName);
    const u32 computer = StrHashIW(computerName);
    ClientId stored = {};
    const bool isStored = LoadRecord(CLIENT_ID_STREAM, stored);
    const bool mayKeep = stored.computer == computer || stored.creations >= maxCreations;
    if (isStored && mayKeep)
        return stored;
    OsCreateGuid(stored.id);
    ++stored.creations;
    stored.computer = computer;
    Store(IDENTITY_FILE, CLIENT_ID_STREAM, &stored, sizeof stored);
    return stored;
}

HostAddress& GetStoredAddress() {
    static HostAddress address = [] {
        constexpr u32 maxAge = 43199;               // seconds: half a day
        StoredAddress stored;
        const bool isFresh = LoadRecord(AUTH_ADDRESS_STREAM, stored) && TimeGetSeconds() - stored.seconds <= maxAge;
        return isFresh ? stored.address : HostAddress{};
    }();
    return address;
}

HandlePtr<HFile> s_chatFilter;
u32 s_chatFilterCrc;
s32 s_chatFilterState = -1;

// The server sends this header and the compressed file.
struct ChatFilterHeader {
    u32 size;                           // when decompressed
    u32 crc;
};
constexpr u32 MAX_CHAT_FILTER_SIZE = 32768;

// Replaces the stored file, unless the received one is invalid.
void StoreChatFilter(std::span<const u8> received) {
    ChatFilterHeader header;
    if (received.size() < sizeof header || received.size() > sizeof header + MAX_CHAT_FILTER_SIZE)
        return;
    std::memcpy(&header, received.data(), sizeof header);
    const std::span<const u8> compressed = received.subspan(sizeof header);
    if (header.size > MAX_CHAT_FILTER_SIZE || compressed.size() > header.size)
        return;
    std::vector<u8> text(header.size);
    if (!CmpDecompress(text.data(), header.size, compressed.data(), u32(compressed.size())) ||
        Crc32(0, text.data(), text.size()) != header.crc)
        return;
    if (header.size)
        Store(CHAT_FILTER_FILE, 0, text.data(), header.size);
    else if (FileHasDefaultArchive())
        FileArchiveDelete(nullptr, CHAT_FILTER_FILE);
    s_chatFilterCrc = header.crc;
}

}  // namespace

const u8 (&GcGetClientId())[16] {
    static const ClientId client = LoadOrCreateClientId();
    return client.id;
}

const HostAddress& GcGetRememberedAuthAddress() { return GetStoredAddress(); }

void GcRememberAuthAddress(const HostAddress& address) {
    HostAddress& remembered = GetStoredAddress();
    if (std::memcmp(&remembered, &address, sizeof address) == 0)
        return;
    remembered = address;
    const StoredAddress stored = {address, TimeGetSeconds()};
    Store(IDENTITY_FILE, AUTH_ADDRESS_STREAM, &stored, sizeof stored);
}

void GcChatFilterOpen() {
    if (FileHasDefaultArchive())
        s_chatFilter.reset(FileOpenId(CHAT_FILTER_FILE, ExeFileLoad));
}

void GcChatFilterClose() { s_chatFilter = nullptr; }

u32 GcChatFilterCrc() {
    if (s_chatFilter) {
        const std::vector<u8> content = LoadContent(s_chatFilter.get());
        s_chatFilterCrc = Crc32(0, content.data(), content.size());
        s_chatFilter = nullptr;
    }
    return s_chatFilterCrc;
}

s32 GcGetChatFilterState() { return s_chatFilterState; }

void GcChatFilterReceive(std::vector<u8>& received, std::span<const u8> piece) {
    const bool isEnd = piece.empty();               // an empty piece follows the last one
    if (!isEnd) {
        // Store at most one byte more than allowed. That is enough to reject a file that is too long.
        const size_t freeSize = sizeof(ChatFilterHeader) + MAX_CHAT_FILTER_SIZE + 1 - received.size();
        const std::span<const u8> stored = piece.first(std::min(freeSize, piece.size()));
        received.insert(received.end(), stored.begin(), stored.end());
        return;
    }
    StoreChatFilter(received);
    received = {};
    s_chatFilterState = 0;
    GcPost(GcEventChatFilter);
}
