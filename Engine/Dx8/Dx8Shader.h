#pragma once
#include "Engine/Dx9/DxRef.h"
#include "Host/Direct3D/Direct3D8.h"
#include "Host/Direct3D/Direct3D9.h"

#include <span>
#include <vector>

// Direct3D 8 knows its shaders by numbers, and a vertex shader takes vertices of one layout only.

inline constexpr u32 DX8_VERTEX_CONSTANTS = 96, DX8_PIXEL_CONSTANTS = 8;

template <typename Interface>
class Dx8Object : public Interface {
public:
    u32 AddRef() final { return ++m_references; }
    u32 Release() final {
        const u32 left = --m_references;
        if (!left)
            delete this;
        return left;
    }

protected:
    virtual ~Dx8Object() = default;

private:
    u32 m_references = 1;
};

// One more reference to an object, or to none
template <typename T>
DxRef<T> Dx8Share(T* object) {
    if (object)
        object->AddRef();
    return DxRef(object);
}

class Dx8Declaration final : public Dx8Object<IDirect3DVertexDeclaration9> {
public:
    explicit Dx8Declaration(const D3DVERTEXELEMENT9* list);

    std::vector<D3DVERTEXELEMENT9> elements;      // one behind the other
};

class Dx8VertexShader final : public Dx8Object<IDirect3DVertexShader9> {
public:
    static Dx8VertexShader* Create(IDirect3DDevice8& device, const DWORD* code);          // null: refused

    DWORD HandleFor(std::span<const D3DVERTEXELEMENT9> elements);                         // 0: refused

private:
    struct Input { u32 usage, usageIndex, number; };
    struct Variant { std::vector<D3DVERTEXELEMENT9> elements; DWORD handle; };

    explicit Dx8VertexShader(IDirect3DDevice8& device) : m_device(Dx8Share(&device)) {}
    ~Dx8VertexShader() override;
    bool  Read(const DWORD* code);
    DWORD CreateVariant(std::span<const D3DVERTEXELEMENT9> elements) const;

    DxRef<IDirect3DDevice8> m_device;
    std::vector<DWORD>   m_code;                  // without the declarations of its inputs
    std::vector<Input>   m_inputs;
    std::vector<Variant> m_variants;
};

class Dx8PixelShader final : public Dx8Object<IDirect3DPixelShader9> {
public:
    static Dx8PixelShader* Create(IDirect3DDevice8& device, const DWORD* code);           // null: refused

    DWORD Handle() const { return m_handle; }

private:
    Dx8PixelShader(IDirect3DDevice8& device, DWORD handle) : m_device(Dx8Share(&device)), m_handle(handle) {}
    ~Dx8PixelShader() override { m_device->DeletePixelShader(m_handle); }

    DxRef<IDirect3DDevice8> m_device;
    const DWORD m_handle;
};
