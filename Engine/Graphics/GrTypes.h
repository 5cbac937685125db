#pragma once
#include "Base/rtl/Handle.h"
#include "Base/rtl/Math.h"
#include "Engine/Image/ImgFmt.h"

using HGrDevice = THandle<class CGrDevice>*;
// A geoset or any dynamic geometry. Functions that need a certain type check it.
using HGrGeometry = THandle<class CGrGeometry>*;
using HGrGeoset = HGrGeometry;
using HGrDynaset = HGrGeometry;
using HGrCloth = HGrGeometry;
using HGrModel = THandle<class CGrModel>*;
using HGrMaterial = THandle<class CIGrMaterial>*;
using HGrMaterialProgram = THandle<class CIGrMaterialProgram>*;
using HGrTexture = THandle<class CIGrTexture>*;
using HGrTextureCube = HGrTexture;                // functions for any texture accept both types
using HGrTextureSheet = THandle<class CGrTextureSheet>*;
using HGrLight = THandle<class CGrLight>*;
using HGrLightZone = THandle<class CGrLightZone>*;
using HGrPerfGraph = THandle<class CGrPerfGraph>*;
using HGrFont = THandle<class CGrFont>*;

// Colours are 0xAARRGGBB.
using GrColor = u32;

struct GrRect { f32 x0, y0, x1, y1; };            // y0 is the lower edge
struct GrRectU {                                  // pixels, right and bottom exclusive
    u32 left, top, right, bottom;
    constexpr u32 Width() const { return right - left; }
    constexpr u32 Height() const { return bottom - top; }
};
struct GrPointU { u32 x, y; };
