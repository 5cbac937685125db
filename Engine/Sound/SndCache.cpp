#include "Engine/Sound/SndCache.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Mem.h"
#include "Base/rtl/Riff.h"
#include "Engine/Sound/SndInt.h"
#include "Engine/Sound/SndScript.h"

#include <set>

namespace {

// Sounds of the same file share an entry, unless they differ in one of these flags.
constexpr u32 KEY_FLAGS = SND_PAN | SND_PITCH | SND_SPACE | SND_LOUDNESS;
using Key = std::pair<std::u16string, u32>;

struct CacheState {
    std::map<Key, SndCachePtr> entries;
    std::set<std::u16string> reportedNames;    // each file is reported once
    u64                      budget = 0;
};
CacheState s_cache;

MissingFiles s_missingFiles([](u32 fileId) {
    for (auto& [key, entry] : s_cache.entries)
        if (entry->GetState() == CSndCacheImp::State::Missing && FileNameToId(entry->Name().c_str()) == fileId)
            entry->Open();
});

}  // namespace

SndData SndReadFile(HFile file) {
    u32 size = 0;
    void* loaded = FileLoad(file, &size);
    const u8* bytes = static_cast<const u8*>(loaded);
    SndData data = std::make_shared<const std::vector<u8>>(bytes, bytes + (bytes ? size : 0));
    if (loaded)
        FileFreeLoaded(file, loaded);
    return data;
}

void SndReportFault(const std::u16string& name, const char* fault) {
    if (s_cache.reportedNames.insert(name).second)
        LogPrintf(LOG_ERROR, "Sound '%s' %s", FileNameForLog(name.c_str()), fault);
}

CSndCacheImp::CSndCacheImp(const char16_t* name, u32 flags) : m_name(name), m_flags(flags) { Open(); }

// Opens the file. If it is missing but has an id, it may still be downloaded.
void CSndCacheImp::Open() {
    m_file.reset(FileOpen(m_name.c_str(), ExeFileLoad));
    if (m_file) {
        m_state = State::Loading;
        return;
    }
    const u32 fileId = FileNameToId(m_name.c_str());
    m_state = fileId ? State::Missing : State::Failed;
    if (fileId)
        s_missingFiles.Add(fileId, FILE_USE_SOUND);
    SndReportFault(m_name, "not found");
}

// Returns false if the decoder has too much to do, or the sound wouldn't be audible. Loops, music and speech are always
// decoded. Streams don't count, because they need hardly any time.
bool CSndCacheImp::MayDecode() const {
    const u32 channel = m_flags & SND_CHANNEL_MASK;
    if (m_flags & SND_LOOP || channel == SND_MUSIC || channel == SND_DIALOG)
        return true;
    return SndGetChannelVolume(channel) >= 0.01f && SndFullDecodeCount() < SndGetQuality().maxDecodes;
}

// Called in each frame until the file has been loaded. Then decides how it is used: as a script, a stream or a short
// sound that is decoded completely.
CSndCacheImp::State CSndCacheImp::Load() {
    if (!FileIsReady(m_file.get()))
        return State::Loading;
    const SndData data = SndReadFile(m_file.get());
    m_file.reset();
    if (data->empty()) {
        SndReportFault(m_name);
        return State::Failed;
    }
    if (RiffGetVersion(u32(data->size()), data->data()) == SndScriptVersion) {
        m_script = SndScriptCompile(m_name.c_str(), *data);
        m_bytes = u32(data->size());
        return State::Script;
    }
    if (!MayDecode())
        return State::Failed;
    if (SndShouldStream(*data, m_flags)) {
        m_data = data;
        m_bytes = u32(data->size());
        return State::Streaming;
    }
    if (m_flags & SND_LOUDNESS)
        m_loudness = std::make_shared<CSndLoudness>();
    m_decode = SndDecodeStart(data, m_flags, m_loudness);
    return State::Decoding;
}

CSndCacheImp::State CSndCacheImp::Advance() {
    if (m_state == State::Loading)
        m_state = Load();
    if (m_state == State::Decoding && m_decode->isDone) {
        m_buffer = m_decode->voice;
        m_format = m_decode->format;
        m_bytes = m_decode->bytes;
        m_decode.reset();
        m_state = m_buffer ? State::Ready : State::Failed;
        if (!m_buffer)
            SndReportFault(m_name);
    }
    return m_state;
}

SndVoicePtr CSndCacheImp::MakeVoice() {
    SndVoicePtr voice = m_buffer ? m_buffer->MakeVoice() : nullptr;
    if (!voice) {
        m_buffer.reset();
        m_bytes = 0;
        m_state = State::Failed;
    }
    return voice;
}

u64 SndCacheGetBudget(u32 physicalMb) {
    const u64 mb = physicalMb < 272 ? 16 : physicalMb < 400 ? 32 : 64;
    return mb << 20;
}

void SndCacheStart() {
    MemStatus memory;
    MemGetStatus(&memory);
    s_cache.budget = SndCacheGetBudget(memory.physicalMb);
}

SndCachePtr SndCacheFind(const char16_t* name, u32 flags) {
    Key key = {name, flags & KEY_FLAGS};
    // The case only matters in the names of files in the archive, which are encoded ids.
    if (!FileNameToId(name))
        StrLowerW(key.first.data(), key.first.size() + 1);
    SndCachePtr& entry = s_cache.entries[key];
    // A file that has failed may work now: it may have been created, or the decoder may have less to do.
    if (!entry || entry->GetState() == CSndCacheImp::State::Failed)
        entry = std::make_shared<CSndCacheImp>(name, flags);
    entry->lastUseMs = SndGetNow();
    return entry;
}

// Continues to load all entries, and removes those that can't be used. Returns the unused entries, and adds the size of
// all entries to `totalBytes`.
static std::vector<std::map<Key, SndCachePtr>::iterator> AdvanceEntries(u64& totalBytes) {
    std::vector<std::map<Key, SndCachePtr>::iterator> unused;
    for (auto item = s_cache.entries.begin(); item != s_cache.entries.end();) {
        CSndCacheImp& entry = *item->second;
        const bool isUsed = item->second.use_count() > 1;
        const CSndCacheImp::State state = entry.Advance();
        const bool isUnusable = state == CSndCacheImp::State::Failed || state == CSndCacheImp::State::Missing;
        if (isUnusable && !isUsed) {
            item = s_cache.entries.erase(item);
            continue;
        }
        totalBytes += entry.Bytes();
        if (isUsed)
            entry.lastUseMs = SndGetNow();
        else
            unused.push_back(item);
        ++item;
    }
    return unused;
}

void SndCacheUpdate(u64 streamBytes) {
    u64 totalBytes = streamBytes;
    auto unused = AdvanceEntries(totalBytes);
    if (totalBytes < s_cache.budget)
        return;
    // Remove the entries that have been unused for the longest time.
    std::sort(unused.begin(), unused.end(),
              [](auto a, auto b) { return TimeBefore(a->second->lastUseMs, b->second->lastUseMs); });
    for (auto item : unused) {
        if (totalBytes < s_cache.budget)
            break;
        totalBytes -= item->second->Bytes();
        s_cache.entries.erase(item);
    }
}

void SndCacheClear(bool keepScripts) {
    std::erase_if(s_cache.entries, [&](const auto& item) { return !keepScripts || !item.second->Script(); });
    if (!keepScripts)
        s_cache.reportedNames.clear();
}
