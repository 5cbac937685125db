#include "Base/rtl/Handle.h"

#include "Base/rtl/List.h"
#include "Base/rtl/Mem.h"
#include "Base/rtl/Str.h"

#include <mutex>

namespace {

constexpr u32 RECORDS_PER_BLOCK = 256;
constexpr u32 FREE_KEY = 0xFFFFFFFF;

struct Block {
    HandleRecord records[RECORDS_PER_BLOCK];
    TLink        link;
};

// The records of new handles come from the current free list, and those of closed handles go to the other one. This
// delays the reuse of a record as long as possible, so that the use of a closed handle is detected.
struct Table {
    std::mutex                 lock;
    TList<Block, &Block::link> blocks;
    HandleRecord*              freeLists[2] = {};
    u32                        currentList = 0;
    u32                        blockCount = 0;
    u32                        openCount = 0;
};

// Never destroyed, because other static objects may close their handles later.
Table& GetTable() {
    static Table& table = *new Table;
    return table;
}

void AddFreeRecord(HandleRecord*& list, HandleRecord& record) {
    record = {.accessKey = FREE_KEY, .nextFree = list};
    list = &record;
}

// Returns a record for a new handle. The records of closed handles are only reused when the current list is empty, so
// that the use of a closed handle is detected (see Table).
HandleRecord* AllocRecord(Table& table) {
    if (!table.freeLists[table.currentList])
        table.currentList ^= 1;                     // continue with the handles that were closed in the meantime
    HandleRecord*& list = table.freeLists[table.currentList];
    if (!list) {
        ASSERT(table.openCount == RECORDS_PER_BLOCK * table.blockCount);
        Block* block = new Block;
        table.blocks.AddTail(block);
        ++table.blockCount;
        for (u32 i = RECORDS_PER_BLOCK; i-- > 0;)
            AddFreeRecord(list, block->records[i]);
    }
    ++table.openCount;
    return std::exchange(list, list->nextFree);
}

}

HandleRecord* HandleCreateRecord(CRefObject* object, const char* typeName, u32 accessKey,
                                 HandleRecord::CloseProc onClose, HandleRecord::DuplicateProc onDuplicate) {
    ASSERT(object != nullptr);
    object->AddRef();
    Table& table = GetTable();
    std::lock_guard guard(table.lock);
    HandleRecord* record = AllocRecord(table);
    *record = {object, typeName, accessKey, onClose, onDuplicate};
    return record;
}

HandleRecord* HandleDuplicateRecord(HandleRecord* handle) {
    ASSERT(handle != nullptr && handle->object != nullptr);
    HandleRecord* copy = HandleCreateRecord(handle->object, handle->typeName, handle->accessKey, handle->onClose,
                                            handle->onDuplicate);
    if (handle->onDuplicate)
        handle->onDuplicate(handle, copy);
    return copy;
}

CRefObject* HandleGetObject(HandleRecord* handle, u32 accessKey) {
    if (!handle)
        return nullptr;
    ASSERT(handle->object != nullptr);
    if (handle->accessKey != 0 && handle->accessKey != accessKey) {
        char text[80];
        StrPrintf(text, std::size(text), "accessKey (0x%x) != rec->accessKey (0x%x),  recObject (0x%x)", accessKey,
                  handle->accessKey, u64(handle->object));
        FATAL(text);
    }
    return handle->object;
}

void HandleClose(HandleRecord* handle) {
    ASSERT(handle != nullptr && handle->object != nullptr);
    handle->object->Release();
    handle->object = nullptr;
    handle->accessKey = FREE_KEY;
    if (handle->onClose)
        handle->onClose(handle);

    Table& table = GetTable();
    std::lock_guard guard(table.lock);
    AddFreeRecord(table.freeLists[table.currentList ^ 1], *handle);
    ASSERT(table.openCount > 0);
    --table.openCount;
    if (table.openCount == 0) {                     // no record is in use any more
        table.blocks.DeleteAll();
        table.blockCount = 0;
        table.freeLists[0] = table.freeLists[1] = nullptr;
    }
}
