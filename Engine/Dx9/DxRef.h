#pragma once
#include <utility>

// Owns one reference to a Direct3D object, or none.
template <typename T>
class DxRef {
public:
    DxRef() = default;
    explicit DxRef(T* object) : m_object(object) {}             // takes the caller's reference
    DxRef(DxRef&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    DxRef& operator=(DxRef&& other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }
    ~DxRef() { Reset(); }

    void Reset() {
        if (T* object = std::exchange(m_object, nullptr))
            object->Release();
    }
    T*  Get() const { return m_object; }
    T*  operator->() const { return m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    T** Out() {                                                 // for calls that return an object
        Reset();
        return &m_object;
    }

private:
    T* m_object = nullptr;
};
