#pragma once
#include "Base/rtl/Types.h"

#include <memory>
#include <type_traits>

// Modules give out their objects as handles. Using a handle of the wrong type or a closed one ends the program with a
// clear message, instead of corrupting memory. An object lives as long as it has a handle or another owner.
//
//     using HSound = THandle<class CSound>*;                                    // in the header: CSound stays hidden
//     HSound sound = HandleCreate(new CSound, "HSound", HandleKey("asnd"));     // in the module
//     CSound* object = HandleGet(sound, HandleKey("asnd"));

class CRefObject {
public:
    CRefObject() = default;
    CRefObject(const CRefObject&) = delete;
    CRefObject& operator=(const CRefObject&) = delete;
    virtual ~CRefObject() { ASSERT(m_refCount == 0); }

    // Not thread-safe: create and close the handles of an object on one thread or under a lock.
    void AddRef() { ++m_refCount; }
    void Release() {
        ASSERT(m_refCount > 0);
        if (--m_refCount == 0)
            delete this;
    }
    s32 RefCount() const { return m_refCount; }

private:
    s32 m_refCount = 0;
};

struct HandleRecord {
    using CloseProc = void (*)(HandleRecord* record);
    using DuplicateProc = void (*)(HandleRecord* from, HandleRecord* to);

    CRefObject*   object;    // null after the handle was closed
    const char*   typeName;
    u32           accessKey;
    CloseProc     onClose;
    DuplicateProc onDuplicate;
    HandleRecord* nextFree;
};

template <typename Object>
struct THandle : HandleRecord {};

// Converts four characters to a key, the first one in the highest byte. A handle with key 0 accepts any key.
constexpr u32 HandleKey(const char (&text)[5]) {
    return u32(u8(text[0])) << 24 | u32(u8(text[1])) << 16 | u32(u8(text[2])) << 8 | u8(text[3]);
}

HandleRecord* HandleCreateRecord(CRefObject* object, const char* typeName, u32 accessKey,
                                 HandleRecord::CloseProc onClose, HandleRecord::DuplicateProc onDuplicate);
HandleRecord* HandleDuplicateRecord(HandleRecord* handle);
CRefObject* HandleGetObject(HandleRecord* handle, u32 accessKey);
void HandleClose(HandleRecord* handle);
inline void HandleCloseSafe(HandleRecord* handle) {    // accepts null
    if (handle)
        HandleClose(handle);
}

template <typename Object>
THandle<Object>* HandleCreate(Object* object, const char* typeName, u32 accessKey,
                              HandleRecord::CloseProc onClose = nullptr,
                              HandleRecord::DuplicateProc onDuplicate = nullptr) {
    return static_cast<THandle<Object>*>(HandleCreateRecord(object, typeName, accessKey, onClose, onDuplicate));
}

// Returns null for a null handle.
template <typename Object>
Object* HandleGet(THandle<Object>* handle, u32 accessKey) {
    return static_cast<Object*>(HandleGetObject(handle, accessKey));
}

// Creates a second handle to the same object.
template <typename Object>
THandle<Object>* HandleDuplicate(THandle<Object>* handle) {
    return static_cast<THandle<Object>*>(HandleDuplicateRecord(handle));
}

struct HandleCloser {
    void operator()(HandleRecord* handle) const { HandleClose(handle); }
};
// Closes its handle when it is destroyed: HandlePtr<HSound>.
template <typename H>
using HandlePtr = std::unique_ptr<std::remove_pointer_t<H>, HandleCloser>;
