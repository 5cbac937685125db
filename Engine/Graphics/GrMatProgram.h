#pragma once
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrServices.h"
#include "Engine/Graphics/GrShare.h"

#include <string>
#include <vector>

// Shader code with the names of the constants that it reads. Programs with equal code are one, and keep the names of
// the first.
class CIGrMaterialProgram final : public CGrIdObject, public GrShared<CIGrMaterialProgram> {
public:
    CIGrMaterialProgram(u32 kind, u32 size, const void* tokens, u32 constantCount, const char* const* constantNames);

    size_t HashOf() const { return GrHashArray(m_tokens, m_kind); }
    bool Equals(const CIGrMaterialProgram& o) const { return m_kind == o.m_kind && m_tokens == o.m_tokens; }
    void RegisterOnce();
    void GetInfo(GrProgramInfo& out) const;

private:
    const u32 m_kind;                             // GrProgramKind
    const std::vector<u8> m_tokens;
    std::vector<std::string> m_names;
    std::vector<const char*> m_namePointers;
};
