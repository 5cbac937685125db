#pragma once
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrServices.h"
#include "Engine/Graphics/GrTex.h"

// The object behind a texture handle. Its pixels may be shared with other textures until one of them is changed.
class CIGrTexture : public CRefObject {
public:
    virtual u32  GetDataId() const = 0;           // of the pixels it has now
    virtual u32  GetKind() const = 0;             // GrTextureKind
    virtual bool IsReady() const = 0;
    virtual void Flush() = 0;                     // waits for the picture and everything asked of it
};

// Changes whenever some texture gets pixels of its own, and so another data id.
u32 GrTextureGetGeneration();
