#include "Engine/Text/TextFile.h"

#include "Base/Crypt/Crypt.h"
#include "Base/rtl/Log.h"

#include <algorithm>

static u32 ReadU16(std::span<const u8> data, size_t offset) {
    return u32(data[offset] | data[offset + 1] << 8);
}

constexpr size_t BASE_OFFSET = 2, BITS_OFFSET = 4;      // in an entry's header

std::vector<std::span<const u8>> TextSplitFile(std::span<const u8> data, u32 language, u32 firstId, u32 count) {
    std::vector<std::span<const u8>> entries(count);
    for (u32 i = 0; i < count && !data.empty(); ++i) {
        const u32 size = data.size() < TextEntryHeader ? 0 : ReadU16(data, 0);
        const bool hasValidSize = size >= TextEntryHeader && size <= data.size();
        const u32 bits = hasValidSize ? data[BITS_OFFSET] : 0;
        const bool isEmptyText = size == TextEntryHeader;       // has no characters, so these can have 0 bits
        const bool hasValidBits = bits <= 16 && (bits > 0 || isEmptyText);
        if (!hasValidSize || !hasValidBits) {
            LogPrintf(LOG_ERROR, "Invalid text string file data at language %u string %u", language, firstId + i);
            break;
        }
        entries[i] = data.first(size);
        data = data.subspan(size);
    }
    return entries;
}

static void Decrypt(std::span<const u8> codes, u64 key, TArray<u8>& plain) {
    u8 keyBytes[8];
    for (u32 i = 0; i < 8; ++i)
        keyBytes[i] = u8(key >> 8 * i);
    TArray<u8> derivedKey;
    CptKeyDerive(CptKeyRc4, sizeof keyBytes, keyBytes, derivedKey);
    const HCryptKey cipher = CptKeyCreate(CptKeyRc4, derivedKey.Count(), derivedKey.Data());
    CptCrypt(cipher, plain, u32(codes.size()), codes.data());
    HandleClose(cipher);
}

// Codes below 32 are the characters of TextFixedChars, and higher ones are relative to the base character. Code 0 ends
// the text. Bits after the end of the codes count as 0, so the terminator doesn't need to be stored.
static void UnpackCodes(std::span<const u8> codes, u32 bitsPerCode, u32 baseCharacter, TArray<char16_t>& text) {
    constexpr u32 firstRelativeCode = 32;
    const size_t count = codes.size() * 8 / bitsPerCode + 1;
    text.Reserve(text.Count() + count);
    u32 buffer = 0, bufferedBits = 0;
    size_t position = 0;
    for (size_t i = 0; i < count; ++i) {
        for (; bufferedBits < bitsPerCode; bufferedBits += 8)
            buffer |= u32(position < codes.size() ? codes[position++] : 0) << bufferedBits;
        const u32 code = buffer & ((1u << bitsPerCode) - 1);
        buffer >>= bitsPerCode;
        bufferedBits -= bitsPerCode;
        if (code == 0)
            return;
        const bool isRelative = code >= firstRelativeCode;
        text.Add(isRelative ? char16_t(baseCharacter + code - firstRelativeCode) : TextFixedChars[code - 1]);
    }
}

bool TextUnpack(std::span<const u8> entry, u64 key, TArray<char16_t>& text) {
    if (entry.size() <= TextEntryHeader)
        return true;
    const u32 base = ReadU16(entry, BASE_OFFSET);
    const u32 bits = entry[BITS_OFFSET];
    std::span<const u8> codes = entry.subspan(TextEntryHeader);
    TArray<u8> plain;
    if (key != 0) {
        Decrypt(codes, key, plain);
        codes = plain;
    }
    const u32 start = text.Count();
    if (base == 0 && bits == 16 && codes.size() % 2 == 0) {
        for (size_t i = 0; i < codes.size(); i += 2)
            text.Add(char16_t(ReadU16(codes, i)));
    } else {
        UnpackCodes(codes, bits, base, text);
    }
    return std::all_of(text.begin() + start, text.end(), [](char16_t c) { return c >= u'\n'; });
}

TextFiles::~TextFiles() {
    for (File* file : m_pending) {
        if (file->handle)
            HandleClose(file->handle);
    }
}

void TextFiles::SetLoadCallback(TextLoadProc load, u32 stringsPerFile) {
    ASSERT(load && stringsPerFile > 0);
    m_load = load;
    m_stringsPerFile = stringsPerFile;
}

void TextFiles::SetLanguage(u32 language, std::span<const char16_t* const> names) {
    ASSERT(language < TextLanguages && m_filesByLanguage[language].empty() && m_stringsPerFile > 0);
    std::vector<File>& files = m_filesByLanguage[language];
    for (const char16_t* name : names)
        files.push_back({name, language, u32(files.size()) * m_stringsPerFile});
}

const std::span<const u8>* TextFiles::Find(u32 language, u32 id) {
    static constexpr std::span<const u8> missingEntry;
    ASSERT(language < TextLanguages);
    // Languages without files use the English strings.
    const u32 availableLanguage = m_filesByLanguage[language].empty() ? u32(TextEnglish) : language;
    std::vector<File>& files = m_filesByLanguage[availableLanguage];
    if (files.empty() || id / m_stringsPerFile >= files.size()) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, id, "Text: No string file has text %u", id);
        return &missingEntry;
    }
    File& file = files[id / m_stringsPerFile];
    if (!file.entries.empty()) {
        file.lastUse = m_clock;
        return &file.entries[id - file.firstId];
    }
    if (!file.isPending) {
        file.isPending = true;
        m_pending.push_back(&file);
    }
    return nullptr;
}

bool TextFiles::Tick(u32 elapsedMs) {
    constexpr u32 cacheMs = 60'000;
    m_clock += elapsedMs;
    const auto unloadIfUnused = [this](File* file) {
        if (m_clock - file->lastUse <= cacheMs)
            return false;
        file->entries = {};
        file->data = {};
        return true;
    };
    std::erase_if(m_loaded, unloadIfUnused);
    const size_t loadedCount = std::erase_if(m_pending, [&](File* file) { return Poll(*file, elapsedMs); });
    return loadedCount > 0;
}

// The file is checked immediately, then every 32 ms, and after a quarter of a second every 128 ms.
static bool IsPollDue(u32 previousMs, u32 waitedMs) {
    const u32 intervalMs = previousMs <= 256 ? 32 : 128;
    return previousMs == 0 || previousMs / intervalMs != waitedMs / intervalMs;
}

// Continues loading a file. Returns true once it is loaded.
bool TextFiles::Poll(File& file, u32 elapsedMs) {
    const u32 previousMs = file.waitedMs;
    file.waitedMs += elapsedMs;
    if (!IsPollDue(previousMs, file.waitedMs))
        return false;
    const u32 fileId = FileNameToId(file.name.c_str());
    if (fileId != 0 && !file.isRequested) {
        file.isRequested = true;
        m_load(fileId);
    }
    // A path has no file id and can be opened right away.
    if (!file.handle && (fileId == 0 || FileHasDefaultArchive()))
        file.handle = FileOpen(file.name.c_str(), ExeFileLoad);
    if (!file.handle || !FileIsReady(file.handle))
        return false;
    Load(file);
    HandleClose(std::exchange(file.handle, nullptr));
    file.isPending = false;
    file.waitedMs = 0;
    file.lastUse = m_clock;
    m_loaded.push_back(&file);
    return true;
}

void TextFiles::Load(File& file) {
    u32 size = 0;
    const u8* data = static_cast<u8*>(FileLoad(file.handle, &size));
    file.data.assign(data, data + size);
    FileFreeLoaded(file.handle, const_cast<u8*>(data));
    file.entries = TextSplitFile(file.data, file.language, file.firstId, m_stringsPerFile);
}
