/*
 * Stores shader code as shared, numbered objects and gives the names of shader constants permanent
 * ids. Creating a program goes through sharing first, then registration under the pixel or vertex
 * kind, then a handle. The renderer later uses the registered id to get a view of the code and
 * constant names. The table of constants is separate from the programs and shared by the whole
 * process.
 */
#include "Engine/Graphics/GrMatProgram.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/Log.h"

#include <algorithm>
#include <deque>
#include <unordered_map>

namespace {

// The id of a constant is its index in `byId`. Constants are never removed.
struct NamedConstant {
    std::string name;
    u32 registerCount;
};
struct Registry {
    // A deque, because the keys of `ids` are views of these names: push_back leaves existing
    // elements in place, whereas a growing vector would move them.
    std::deque<NamedConstant> byId;
    std::unordered_map<std::string_view, u32> ids;
};

Registry& Constants() {
    static auto* registry = new Registry;
    return *registry;
}

}  // namespace

CIGrMaterialProgram::CIGrMaterialProgram(u32 kind, u32 size, const void* tokens, u32 constantCount,
                                         const char* const* constantNames)
    : m_kind(kind), m_tokens(static_cast<const u8*>(tokens), static_cast<const u8*>(tokens) + size),
      m_names(constantNames, constantNames + constantCount) {
    // The pointers refer to the strings in `m_names`, which therefore must not change after this
    // loop.
    for (const std::string& name : m_names)
        m_namePointers.push_back(name.c_str());
}

void CIGrMaterialProgram::RegisterOnce() {
    // Sharing can return a program that already has an id, which must be kept.
    if (!IsRegistered())
        Register(m_kind == GR_PROGRAM_PIXEL ? GR_ID_PIXEL_PROGRAM : GR_ID_VERTEX_PROGRAM);
}

void CIGrMaterialProgram::GetInfo(GrProgramInfo& info) const {
    // These pointers lead into the program, so they are valid only while it exists.
    info = {u32(m_tokens.size()), m_tokens.data(), u32(m_names.size()),
            m_names.empty() ? nullptr : m_namePointers.data()};
}

HGrMaterialProgram GrMaterialProgramCreate(u32 kind, u32 size, const void* tokens, u32 constantCount,
                                           const char* const* constantNames) {
    ASSERT(size > 0 && tokens);
    ASSERT(constantCount == 0 || constantNames);
    ASSERT(PropIsInteractive());
    GrRef<CIGrMaterialProgram> program =
        CIGrMaterialProgram::Share(new CIGrMaterialProgram(kind, size, tokens, constantCount, constantNames));
    program->RegisterOnce();
    return HandleCreate(program.Get(), "HGrMaterialProgram", HandleKey("grmp"));
}

// Returns the id of a constant. If it has been registered with another number of registers, the smaller number is used.
u32 GrMatConstRegister(const char* name, u32 registerCount) {
    Registry& constants = Constants();
    auto found = constants.ids.find(name);
    if (found == constants.ids.end()) {
        u32 id = u32(constants.byId.size());
        constants.byId.push_back({name, registerCount});
        // The key must view the stored name, since the caller's text may not last.
        constants.ids.emplace(constants.byId.back().name, id);
        return id;
    }
    NamedConstant& constant = constants.byId[found->second];
    if (constant.registerCount != registerCount) {
        LogPrintf(LOG_ERROR, "Constant %s already specified as %u registers not %u.", name, constant.registerCount,
                  registerCount);
        // For example, 4 registers followed by 2 leaves 2, and a later 4 is logged but changes
        // nothing. The id stays the same.
        constant.registerCount = std::min(constant.registerCount, registerCount);
    }
    return found->second;
}

u32 GrMatConstGetId(const char* name) {
    return GrMatConstRegister(name, 1);
}

const char* GrMatConstGetName(u32 id) {
    const auto& constants = Constants().byId;
    // An id that hasn't been given out yields an empty string, not null.
    return id < constants.size() ? constants[id].name.c_str() : "";
}

void GrMaterialGetPixelProgram(u32 programId, GrProgramInfo& info) {
    GrIdDeref<CIGrMaterialProgram>(GR_ID_PIXEL_PROGRAM, programId)->GetInfo(info);
}

void GrMaterialGetVertexProgram(u32 programId, GrProgramInfo& info) {
    GrIdDeref<CIGrMaterialProgram>(GR_ID_VERTEX_PROGRAM, programId)->GetInfo(info);
}
