/*
 * Holds one count on an object with AddRef() and Release(): copying adds a count, moving hands it
 * over unchanged, and the destructor gives it back.
 */
#pragma once
#include "Base/rtl/Handle.h"

#include <utility>

// A counted reference to an object of the renderer.
template <typename T>
class GrRef {
public:
    GrRef() = default;
    GrRef(T* object) : m_object(object) {
        if (m_object)
            m_object->AddRef();
    }
    GrRef(const GrRef& other) : GrRef(other.m_object) {}
    GrRef(GrRef&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    ~GrRef() {
        if (m_object)
            m_object->Release();
    }
    // Taking `other` by value leaves the old object in it, which is released on return.
    // Self-assignment therefore works too.
    GrRef& operator=(GrRef other) {
        std::swap(m_object, other.m_object);
        return *this;
    }

    T* Get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    bool operator==(const GrRef&) const = default;

private:
    T* m_object = nullptr;
};
