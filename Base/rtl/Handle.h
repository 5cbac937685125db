#pragma once
#include "Base/rtl/Types.h"

#include <memory>
#include <type_traits>

// Modules hand their objects out as handles. A handle of the wrong kind or a closed one ends the program with a
// clear message instead of corrupting memory. The object lives as long as a handle or another owner holds it.
//
//     using HSound = THandle<class CSound>*;                                    // the header: CSound stays hidden
//     HSound sound = HandleCreate(new CSound, "HSound", HandleKey("asnd"));     // the module
//     CSound* object = HandleGet(sound, HandleKey("asnd"));

class CRefObject {
public:
    CRefObject() = default;
    CRefObject(const CRefObject&) = delete;
    CRefObject& operator=(const CRefObject&) = delete;
    virtual ~CRefObject() { ASSERT(m_refCount == 0); }

    // Whoever creates and closes an object's handles does so on one thread or under a lock of its own.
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

    CRefObject*   object;    // null once the handle is closed
    const char*   typeName;
    u32           accessKey;
    CloseProc     onClose;
    DuplicateProc onDuplicate;
    HandleRecord* nextFree;
};

template <typename Object>
struct THandle : HandleRecord {};

// Four characters, the first in the highest byte. A handle with the key 0 opens to any.
constexpr u32 HandleKey(const char (&text)[5]) {
    return u32(u8(text[0])) << 24 | u32(u8(text[1])) << 16 | u32(u8(text[2])) << 8 | u8(text[3]);
}

HandleRecord* HandleCreateRecord(CRefObject* object, const char* typeName, u32 accessKey,
                                 HandleRecord::CloseProc onClose, HandleRecord::DuplicateProc onDuplicate);
HandleRecord* HandleDuplicateRecord(HandleRecord* handle);
CRefObject* HandleGetObject(HandleRecord* handle, u32 accessKey);
void HandleClose(HandleRecord* handle);
inline void HandleCloseSafe(HandleRecord* handle) {    // null is allowed
    if (handle)
        HandleClose(handle);
}

template <typename Object>
THandle<Object>* HandleCreate(Object* object, const char* typeName, u32 accessKey,
                              HandleRecord::CloseProc onClose = nullptr,
                              HandleRecord::DuplicateProc onDuplicate = nullptr) {
    return static_cast<THandle<Object>*>(HandleCreateRecord(object, typeName, accessKey, onClose, onDuplicate));
}

// Null for a null handle.
template <typename Object>
Object* HandleGet(THandle<Object>* handle, u32 accessKey) {
    return static_cast<Object*>(HandleGetObject(handle, accessKey));
}

// A second handle to the same object.
template <typename Object>
THandle<Object>* HandleDuplicate(THandle<Object>* handle) {
    return static_cast<THandle<Object>*>(HandleDuplicateRecord(handle));
}

struct HandleCloser {
    void operator()(HandleRecord* handle) const { HandleClose(handle); }
};
// Closes its handle at the end of its life: HandlePtr<HSound>.
template <typename H>
using HandlePtr = std::unique_ptr<std::remove_pointer_t<H>, HandleCloser>;
