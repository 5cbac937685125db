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

// Closed records go to one free list while new handles come from the other, so that a stale handle is noticed
// for as long as possible before its record serves somebody else.
struct Table {
    std::mutex                 lock;
    TList<Block, &Block::link> blocks;
    HandleRecord*              free[2] = {};
    u32                        takeFrom = 0;
    u32                        blockCount = 0;
    u32                        liveCount = 0;
};

// Never destroyed: other static objects may close their handles later.
Table& GetTable() {
    static Table& table = *new Table;
    return table;
}

void PushFree(HandleRecord*& list, HandleRecord& record) {
    record = {.accessKey = FREE_KEY, .nextFree = list};
    list = &record;
}

HandleRecord* TakeRecord(Table& table) {
    if (!table.free[table.takeFrom])
        table.takeFrom ^= 1;
    HandleRecord*& list = table.free[table.takeFrom];
    if (!list) {
        ASSERT(table.liveCount == RECORDS_PER_BLOCK * table.blockCount);
        Block* block = new Block;
        table.blocks.AddTail(block);
        ++table.blockCount;
        for (u32 i = RECORDS_PER_BLOCK; i-- > 0;)
            PushFree(list, block->records[i]);
    }
    ++table.liveCount;
    return std::exchange(list, list->nextFree);
}

}

HandleRecord* HandleCreateRecord(CRefObject* object, const char* typeName, u32 accessKey,
                                 HandleRecord::CloseProc onClose, HandleRecord::DuplicateProc onDuplicate) {
    ASSERT(object != nullptr);
    object->AddRef();
    Table& table = GetTable();
    std::lock_guard guard(table.lock);
    HandleRecord* record = TakeRecord(table);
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
    PushFree(table.free[table.takeFrom ^ 1], *handle);
    ASSERT(table.liveCount > 0);
    if (--table.liveCount == 0) {
        table.blocks.DeleteAll();
        table.blockCount = 0;
        table.free[0] = table.free[1] = nullptr;
    }
}
