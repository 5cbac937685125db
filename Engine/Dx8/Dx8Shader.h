#pragma once
#include "Engine/Dx9/DxRef.h"
#include "Host/Direct3D/Direct3D8.h"
#include "Host/Direct3D/Direct3D9.h"

#include <span>
#include <vector>

// Shader objects with the interfaces of Direct3D 9, implemented with Direct3D 8. Direct3D 8 identifies shaders by
// handles, and each of its vertex shaders only works with one vertex layout.

inline constexpr u32 DX8_VERTEX_CONSTANTS = 96, DX8_PIXEL_CONSTANTS = 8;

template <typename Interface>
class Dx8Object : public Interface {
public:
    u32 AddRef() final { return ++m_references; }
    u32 Release() final {
        const u32 references = --m_references;
        if (!references)
            delete this;
        return references;
    }

protected:
    virtual ~Dx8Object() = default;

private:
    u32 m_references = 1;
};

// Returns a new reference to the object, or an empty one for null.
template <typename T>
DxRef<T> Dx8AddRef(T* objectOrNull) {
    if (objectOrNull)
        objectOrNull->AddRef();
    return DxRef(objectOrNull);
}

class Dx8Declaration final : public Dx8Object<IDirect3DVertexDeclaration9> {
public:
    explicit Dx8Declaration(const D3DVERTEXELEMENT9* elementsUpToEnd);

    std::vector<D3DVERTEXELEMENT9> elements;      // must follow each other without gaps
};

class Dx8VertexShader final : public Dx8Object<IDirect3DVertexShader9> {
public:
    // Returns null if the device rejects the code.
    static Dx8VertexShader* Create(IDirect3DDevice8& device, const DWORD* code);

    // Returns the shader's handle for vertices of this layout, or 0 if the device rejects the combination.
    DWORD GetHandle(std::span<const D3DVERTEXELEMENT9> elements);

private:
    struct Input { u32 usage, usageIndex, registerNumber; };
    struct Variant { std::vector<D3DVERTEXELEMENT9> elements; DWORD handle; };

    explicit Dx8VertexShader(IDirect3DDevice8& device) : m_device(Dx8AddRef(&device)) {}
    ~Dx8VertexShader() override;
    bool  Read(const DWORD* code);
    DWORD CreateVariant(std::span<const D3DVERTEXELEMENT9> elements) const;

    DxRef<IDirect3DDevice8> m_device;
    std::vector<DWORD>   m_code;                  // without the declarations of its inputs
    std::vector<Input>   m_inputs;
    std::vector<Variant> m_variants;              // one for each vertex layout
};

class Dx8PixelShader final : public Dx8Object<IDirect3DPixelShader9> {
public:
    // Returns null if the device rejects the code.
    static Dx8PixelShader* Create(IDirect3DDevice8& device, const DWORD* code);

    DWORD Handle() const { return m_handle; }

private:
    Dx8PixelShader(IDirect3DDevice8& device, DWORD handle) : m_device(Dx8AddRef(&device)), m_handle(handle) {}
    ~Dx8PixelShader() override { m_device->DeletePixelShader(m_handle); }

    DxRef<IDirect3DDevice8> m_device;
    const DWORD m_handle;
};
