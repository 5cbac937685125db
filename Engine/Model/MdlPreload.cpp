#include "Engine/Model/MdlPreload.h"
#include "Engine/Model/MdlApi.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Model/MdlPreloadInt.h"

#include <list>

namespace {

constexpr size_t MAX_ENTRIES = 32;

struct Entry {
    u32 id;
    HandlePtr<HFile>  file;                       // while its data is being read; null once the model exists
    HandlePtr<HModel> model;

    void CreateWhenReady() {
        if (!file || !FileIsReady(file.get()))
            return;
        file.reset();
        model.reset(ModelCreate(FileIdToName(id), {0, 0, 0}, MODEL_SILENT | MODEL_LOAD_ASYNC));
        ModelIsolate(model.get());                // also silences the effects that the model creates
    }
    bool IsLoaded() const { return model && !ModelIsLoading(model.get()); }
};
std::list<Entry> s_entries;                       // the most recently requested one last

}  // namespace

// Returns true if there is nothing to wait for. The requested model moves to the end of the list, so that it is kept
// for the longest time.
bool ModelPreload(const char16_t* name) {
    const u32 id = FileNameToId(name);
    if (!id)
        return true;
    for (auto entry = s_entries.begin(); entry != s_entries.end(); ++entry)
        if (entry->id == id) {
            entry->CreateWhenReady();
            s_entries.splice(s_entries.end(), s_entries, entry);
            return entry->IsLoaded();
        }
    if (MdlIsCached(name, MDL_WANT_GEOMETRY) || !FileArchiveHasStream(nullptr, id, MDL_STREAM_BLOATED_MODEL))
        return true;
    HandlePtr<HFile> file(FileOpenInArchive(nullptr, id, MDL_STREAM_BLOATED_MODEL, ExeFileLoad));
    if (!file)
        return true;
    Entry& entry = s_entries.emplace_back(Entry{id, std::move(file), nullptr});
    entry.CreateWhenReady();
    return entry.IsLoaded();
}

void MdlPreloadTick() {
    for (Entry& entry : s_entries)
        entry.CreateWhenReady();
    for (auto entry = s_entries.begin(); s_entries.size() > MAX_ENTRIES && entry != s_entries.end();)
        entry = entry->model ? s_entries.erase(entry) : std::next(entry);
}

void MdlPreloadFlush() { s_entries.clear(); }
