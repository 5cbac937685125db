/*
 * Requests the download of missing image files, each at most once until StoreFileClear empties the
 * set of requested ids.
 */
#include "Ui/Store/StoreFiles.h"

#include "Base/Patcher/DnRequest.h"
#include "Base/rtl/File.h"
#include "Ui/Store/StoreControls.h"

#include <set>

namespace {

std::set<u32> s_requested;

}  // namespace

bool StoreFileLoad(u32 file) {
    if (!FileIsId(file))
        return false;
    if (UiIsFileAvailable(file))
        return true;
    // The insertion fails for an id that is already in the set, so pages can call this repeatedly
    // while the download runs.
    if (s_requested.insert(file).second)
        DnRequestFiles(1, &file, DN_HIGH);
    return false;
}

void StoreFilePrefetch(u32 category) {
    for (u32 entry : ConstStoreGetCategoryRun(category)) {
        if (!StoreGetCart().IsListed(entry))
            continue;
        for (u32 file : ConstStoreGetItem(entry).imageFiles)
            StoreFileLoad(file);
    }
}

void StoreFileClear() { s_requested.clear(); }
