#pragma once
#include "Engine/Dx9/DxRef.h"
#include "Engine/Graphics/GrFvf.h"
#include "Host/Direct3D/Direct3D9.h"

#include <unordered_map>

struct DdiDeviceContext;

// Vertex declarations for the renderer's vertex formats.
using Dx9Declarations = std::unordered_map<FvfWord, DxRef<IDirect3DVertexDeclaration9>>;

// Sets the device's vertex declaration.
void Dx9FvfSet(DdiDeviceContext& context, FvfWord format);
