#pragma once
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrServices.h"
#include "Engine/Graphics/GrShare.h"

#include <string>
#include <vector>

// Shader code and the names of the constants that it uses. Programs with equal code are one object, which has the
// constant names of the first one.
class CIGrMaterialProgram final : public CGrIdObject, public GrShared<CIGrMaterialProgram> {
public:
    CIGrMaterialProgram(u32 kind, u32 size, const void* tokens, u32 constantCount, const char* const* constantNames);

    size_t HashOf() const { return GrHashArray(m_tokens, m_kind); }
    bool Equals(const CIGrMaterialProgram& other) const { return m_kind == other.m_kind && m_tokens == other.m_tokens; }
    void RegisterOnce();
    void GetInfo(GrProgramInfo& info) const;

private:
    const u32 m_kind;                             // GrProgramKind
    const std::vector<u8> m_tokens;
    std::vector<std::string> m_names;
    std::vector<const char*> m_namePointers;
};
