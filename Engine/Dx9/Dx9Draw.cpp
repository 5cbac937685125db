#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Engine/Dx8/Dx8Fixed.h"
#include "Engine/Dx9/DxClip.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrPerf.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

namespace {

constexpr f32 LIGHT_RANGE_MAX = 1e19f;
constexpr f32 BIAS_OF_A_PASS = -1 / 65535.0f;
constexpr f32 NOTHING[4] = {};

struct DrawRecord {
    const DdiDraw*       command;
    const DdiTextureSet* textures;
    const DdiMaterial*   material;
    Dx9Geometry          geometry;
};

// The draw commands of a batch, in the order in which they are drawn. Neighbours of one group are put together by
// vertex format, which takes the device a while to change.
class Collector {
public:
    void Collect(DdiDeviceContext& context, const DdiBatch& batch) {
        m_records.clear();
        m_order.clear();
        const DdiTextureSet* textures = nullptr;
        const DdiMaterial* material = nullptr;
        const u8* at = reinterpret_cast<const u8*>(&batch) + batch.size;
        const u8* end = reinterpret_cast<const u8*>(&batch) + batch.total;
        size_t group = 0;
        while (at < end) {
            auto* packet = reinterpret_cast<const DdiPacket*>(at);
            ASSERT(packet->size >= sizeof(DdiPacket) && packet->size <= size_t(end - at));
            at += packet->size;
            if (packet->code == DDI_MATERIAL)
                material = static_cast<const DdiMaterial*>(packet);
            else if (packet->code == DDI_TEXTURE_SET)
                textures = static_cast<const DdiTextureSet*>(packet);
            if (packet->code != DDI_DRAW_DYNASET && packet->code != DDI_DRAW_GEOSET)
                continue;

            ASSERT(textures && material);
            DrawRecord record = {static_cast<const DdiDraw*>(packet), textures, material, {}};
            if (packet->code == DDI_DRAW_GEOSET)
                Dx9BufferOutputGeoset(context, material->flags, *record.command, record.geometry);
            else
                Dx9BufferOutputDynaset(context, *record.command, record.geometry);
            if (!record.geometry.vertices)
                continue;
            if (group < m_records.size() && m_records[group].command->group != record.command->group) {
                Order(group);
                group = m_records.size();
            }
            m_records.push_back(record);
        }
        Order(group);
    }

    size_t Count() const { return m_order.size(); }
    const DrawRecord& operator[](size_t i) const { return m_records[m_order[i]]; }

private:
    // The first three formats of a group each come together; all others follow as they stand.
    void Order(size_t first) {
        FvfWord formats[3] = {};
        auto chain = [&](const DrawRecord& record) {
            u32 i = 0;
            while (i < 3 && formats[i] && formats[i] != record.geometry.format)
                ++i;
            if (i < 3)
                formats[i] = record.geometry.format;
            return i;
        };
        if (m_records.size() - first == 1) {
            m_order.push_back(u32(first));
            return;
        }
        m_chains.clear();
        for (size_t i = first; i < m_records.size(); ++i)
            m_chains.push_back(u8(chain(m_records[i])));
        for (u32 c = 0; c < 4; ++c)
            for (size_t i = 0; i < m_chains.size(); ++i)
                if (m_chains[i] == c)
                    m_order.push_back(u32(first + i));
    }

    std::vector<DrawRecord> m_records;
    std::vector<u32> m_order;
    std::vector<u8>  m_chains;                    // of one group
};

// Matrices for column vectors, whose rows are what the shaders take.
struct Matrix { f32 m[4][4]; };

Matrix Transposed(const GrMatrix44& from) {
    Matrix to;
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 4; ++c)
            to.m[r][c] = from.m[c][r];
    return to;
}

Matrix operator*(const Matrix& a, const Matrix& b) {
    Matrix out;
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 4; ++c)
            out.m[r][c] = a.m[r][0] * b.m[0][c] + a.m[r][1] * b.m[1][c] + a.m[r][2] * b.m[2][c] + a.m[r][3] * b.m[3][c];
    return out;
}

using Worlds = std::span<const f32[12]>;          // at least one

Worlds WorldsOf(const DrawRecord& record) {
    static constexpr f32 identity[][12] = {{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0}};
    if (record.geometry.isInWorld)
        return identity;
    u32 count;
    const f32(*matrices)[12] = GrTransGetWorldMatrices(record.command->modelId, record.command->transformIndex, count);
    ASSERT(count > 0);
    return {matrices, count};
}

void ToFloats(u32 color, f32 (&out)[4]) {
    for (int i = 0; i < 4; ++i)
        out[i] = f32(color >> (i == 3 ? 24 : 16 - 8 * i) & 0xFF) * (1 / 255.0f);
}

class BatchDrawer {
public:
    BatchDrawer(DdiDeviceContext& context, const Collector& records)
        : m_context(context), m_device(*context.device.Get()), m_state(context.draw), m_records(records) {
        m_constants = GrDevGetConstantsById(context.deviceId, m_constantCount);
        m_time = f32(f64(TimeGetFileTime() % TIME_PERIOD) * 1e-7);
        if (IDirect3DDevice8* device = Dx9DevGetDevice8(context))
            m_fixed.emplace(*device, context.scene);
    }

    void Run() {
        for (size_t first = 0, end; first < m_records.Count() && !Failed(); first = end) {
            end = first + 1;
            while (end < m_records.Count() && m_records[end].material == m_records[first].material)
                ++end;
            const Dx9Material& material = Dx9GetMaterialShader(m_context, m_records[first].material->materialId);
            for (m_passIndex = 0; m_passIndex < material.passes.size(); ++m_passIndex) {
                m_pass = &material.passes[m_passIndex];
                m_textures = nullptr;
                Dx9ApplyPass(m_context, *m_pass);
                for (size_t i = first; i < end && !Failed(); ++i)
                    Draw(m_records[i]);
                if (m_fixed)
                    m_fixed->EndPass();
            }
        }
        GrPerfAdd(GR_PERF_DRAW_CALLS, m_drawCount);
        GrPerfAdd(GR_PERF_TEXTURE_SETS_FIRST_PASS, m_firstPassTextureSets);
        GrPerfAdd(GR_PERF_TEXTURE_SETS, m_textureSets);
    }

private:
    // Eight hours. A shader that needs more than the seconds of that would lose them in a float anyway.
    static constexpr u64 TIME_PERIOD = 288'000'000'000;

    bool Failed() const { return m_context.resetRequested || m_context.lost; }

    void Draw(const DrawRecord& record) {
        const DdiDraw& draw = *record.command;
        if (record.textures != m_textures)
            SetTextures(*record.textures);
        bool isLit = record.material->flags & GR_MAT_LIT && !(record.geometry.format & GR_FVF_DIFFUSE);
        m_drawFlags = draw.flags & (m_fixed ? ~u32(DX_DRAW_NOT_ON_8) : ~0u);
        SelectLights(isLit ? draw.lightMask : 0, m_drawFlags & DX_DRAW_NO_DIRECTIONAL);
        if (draw.snapshotId != m_snapshot)
            SetCamera(draw.snapshotId);
        const Worlds worlds = WorldsOf(record);
        const bool isFixed = m_fixed && SetFixed(record, worlds, isLit);
        if (!isFixed && !SetShader(record))
            return;
        SetStates(record.material->flags, draw);
        if (!isFixed)
            SetConstants(draw, worlds);
        if (m_pass->pixelProgram)
            SetPixelConstants(draw);
        if (m_pass->flags & DX9_PASS_TRANSFORMS && m_pass->wordCount)
            SetTransforms(draw, isFixed);
        if (m_pass->flags & DX9_PASS_BUMP && m_pass->bumpStages)
            SetBumps(draw);

        const Dx9Geometry& geometry = record.geometry;
        HRESULT result;
        Dx9BufferSetStream(m_context, geometry.vertices);
        if (geometry.indices) {
            Dx9BufferSetIndices(m_context, geometry.indices);
            result = m_device.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, s32(geometry.vertices.First()), 0,
                                                   geometry.vertexCount, geometry.indices.First(),
                                                   geometry.indices.count / 3);
        } else {
            result = m_device.DrawPrimitive(D3DPT_TRIANGLELIST, geometry.vertices.First(), geometry.vertices.count / 3);
        }
        m_context.resetRequested |= result == D3DERR_DRIVERINTERNALERROR;
        ++m_drawCount;
    }

    void SetTextures(const DdiTextureSet& command) {
        u32 count, ids[DX9_STAGES];
        const u32* set;
        GrTextureSetGetIds(command.textureSetId, count, set);
        for (u32 i = 0; i < m_pass->stages.size(); ++i) {
            s32 texture = m_pass->stages[i].texture;
            ids[i] = texture >= 0 && u32(texture) < count ? set[texture] : 0xFFFFFFFF;
            if (texture >= s32(count))
                LogPrintfOnce(LOG_ERROR, __FILE_NAME__, command.textureSetId, "Texture %d of a set of %u.", texture,
                              count);
        }
        Dx9TexSetStages(m_context, u32(m_pass->stages.size()), ids, command.distance);
        m_textures = &command;
        ++m_textureSets;
        m_firstPassTextureSets += m_passIndex == 0;
    }

    void SelectLights(u32 mask, bool noDirectional) {
        if (mask == m_lightMask && noDirectional == m_noDirectional)
            return;
        m_lightMask = mask;
        m_noDirectional = noDirectional;
        m_lights = {};
        for (; mask; mask &= ~std::bit_floor(mask)) {
            const Dx9Light& light = m_context.lights[std::bit_width(mask) - 1];
            if (light.isPoint && m_lights.pointCount < DX9_LIGHTS_OF_A_KIND)
                m_lights.point[m_lights.pointCount++] = &light;
            else if (!light.isPoint && !noDirectional && m_lights.directionalCount < DX9_LIGHTS_OF_A_KIND)
                m_lights.directional[m_lights.directionalCount++] = &light;
            for (int i = 0; i < 3; ++i)
                m_lights.ambient[i] += light.ambient[i];
        }
        // Bumps know the first one only.
        const auto brightness = [](const Dx9Light* light) {
            return light->diffuse[0] + light->diffuse[1] + light->diffuse[2];
        };
        const std::span directional(m_lights.directional, m_lights.directionalCount);
        if (!directional.empty())
            std::swap(directional[0], *std::ranges::max_element(directional, {}, brightness));
    }

    Dx9Fog FogOf(const DdiDraw& draw) const {
        const Dx9Scene& scene = m_context.scene;
        return !scene.hasFog || draw.flags & DX_DRAW_NO_FOG ? Dx9Fog::None
               : scene.hasHaze                              ? Dx9Fog::Haze
                                                            : Dx9Fog::Plain;
    }

    // False for what needs a vertex shader.
    bool SetFixed(const DrawRecord& record, Worlds worlds, bool isLit) {
        const FvfWord format = record.geometry.format;
        const DWORD fvf = Dx8Fixed::FormatOf(format, u32(worlds.size()));
        if (!fvf || m_pass->needsShader || FogOf(*record.command) == Dx9Fog::Haze) {
            m_fixed->EndPass();
            return false;
        }
        m_state.format = 0;
        Dx9DevCheck(m_device.SetFVF(fvf));
        if (std::exchange(m_state.vertexShader, nullptr))
            Dx9DevCheck(m_device.SetVertexShader(nullptr));
        m_fixed->BeginPass(*m_pass);
        m_fixed->SetWorld(worlds.data(), u32(worlds.size()), format & GR_FVF_BLEND_INDEX);
        m_fixed->SetLights(isLit && format & GR_FVF_NORMAL ? &m_lights : nullptr);
        return true;
    }

    bool SetShader(const DrawRecord& record) {
        const Dx9VertexShader* shader = m_pass->vertexProgram.get();
        if (!shader) {
            Dx9ShaderKey key;
            key.format = record.geometry.format;
            key.outputs = m_pass->outputs | (m_drawFlags & DX_DRAW_WRAP_LIGHT ? u32(DX9_OUT_WRAP) : 0);
            key.directionalLights = u8(m_lights.directionalCount);
            key.pointLights = u8(m_lights.pointCount);
            key.fog = FogOf(*record.command);
            key.storedProgram = m_pass->storedProgram;
            key.wordCount = m_pass->wordCount;
            std::copy(m_pass->words, m_pass->words + key.wordCount, key.words);
            shader = Dx9ShaderCacheGetVertexShader(m_context, key);
        }
        if (!shader)
            return false;
        if (record.geometry.format != m_state.format) {
            m_state.format = record.geometry.format;
            Dx9FvfSet(m_context, m_state.format);
        }
        if (shader->shader.Get() != m_state.vertexShader) {
            m_state.vertexShader = shader->shader.Get();
            Dx9DevCheck(m_device.SetVertexShader(m_state.vertexShader));
        }
        if (shader != m_shader) {
            m_shader = shader;
            std::fill(std::begin(m_bindings), std::end(m_bindings), nullptr);
            for (const Dx9ConstantBinding& binding : shader->constants)
                if (binding.id < DX9_CONSTANTS)
                    m_bindings[binding.id] = &binding;
        }
        return true;
    }

    void SetCamera(u32 snapshotId) {
        m_snapshot = snapshotId;
        GrMatrix44 view, projection;
        GrTransGetCamera(snapshotId, view, projection, m_eye);
        if (!m_context.scene.clipPlanes.empty()) {
            GrMatrix44 clipped;
            ASSERT(m_context.scene.clipPlanes.size() == 1);
            MatrixObliqueClip(view, projection, m_context.scene.clipPlanes[0], clipped);
            projection = clipped;
        }
        if (m_fixed)
            m_fixed->SetCamera(view, projection);
        m_view = Transposed(view);
        m_projection = Transposed(projection);
        m_viewProjection = m_projection * m_view;
    }

    void SetStates(u32 materialFlags, const DdiDraw& draw) {
        auto set = [&](auto& held, auto value, D3DRENDERSTATETYPE state) {
            if (held != value) {
                held = value;
                Dx9DevCheck(m_device.SetRenderState(state, value));
            }
        };
        u32 pass = m_pass->flags;
        u32 channels = pass & DX9_PASS_NO_COLOR ? 0 : pass & DX9_PASS_ALPHA_ONLY ? 8 : 15;
        set(m_state.colorWrite, channels, D3DRS_COLORWRITEENABLE);
        if (materialFlags & (GR_MAT_CONSTANT | GR_MAT_NO_CONSTANT))
            set(m_state.textureFactor, materialFlags & GR_MAT_NO_CONSTANT ? 0u : draw.color, D3DRS_TEXTUREFACTOR);
        set(m_state.hasFog, m_context.scene.hasFog && !(draw.flags & DX_DRAW_NO_FOG), D3DRS_FOGENABLE);
        if (m_context.multisample)
            set(m_state.hasAntialias, !(draw.flags & DX_DRAW_NO_ANTIALIAS), D3DRS_MULTISAMPLEANTIALIAS);

        constexpr u32 keepsDepth =
            GR_MAT_STENCIL_UP | GR_MAT_STENCIL_DOWN | GR_MAT_STENCIL_TEST | GR_MAT_NO_DEPTH_WRITE;
        bool isOver =
            materialFlags & GR_MAT_TRANSLUCENT && (!(materialFlags & GR_MAT_MIXED_BLENDS) || draw.flags & DX_DRAW_SORT);
        bool writes = !(materialFlags & keepsDepth) && !(pass & DX9_PASS_NO_DEPTH_WRITE) && !isOver;
        bool isLater = m_passIndex > 0 && !(pass & DX9_PASS_LESS_EQUAL) && !(draw.flags & DX_DRAW_DEPTH_LESS_EQUAL);
        u32 function = isLater || draw.flags & DX_DRAW_DEPTH_EQUAL ? D3DCMP_EQUAL : D3DCMP_LESSEQUAL;
        if (m_context.scene.isWithoutDepth) {
            writes = false;
            function = draw.flags & DX_DRAW_DEPTH_EQUAL ? D3DCMP_EQUAL : D3DCMP_ALWAYS;
        }
        set(m_state.depthFunction, function, D3DRS_ZFUNC);
        set(m_state.writesDepth, writes, D3DRS_ZWRITEENABLE);
        set(m_state.testsDepth, !(materialFlags & GR_MAT_NO_DEPTH_TEST) && !(pass & DX9_PASS_NO_DEPTH_TEST),
            D3DRS_ZENABLE);
        set(m_state.depthBias,
            materialFlags & GR_MAT_EXTRA_PASSES ? std::bit_cast<u32>(f32(m_passIndex) * BIAS_OF_A_PASS) : 0u,
            D3DRS_DEPTHBIAS);
    }

    // A program from a file may ask for more rows than there are.
    void Set(u32 id, const f32* values, u32 rows) {
        if (const Dx9ConstantBinding* binding = m_bindings[id])
            Dx9SetVertexConstants(m_context, binding->first, std::min<u32>(binding->count, rows), values);
    }
    void Set(u32 id, const Matrix& matrix) { Set(id, matrix.m[0], 4); }

    void SetConstants(const DdiDraw& draw, Worlds worlds) {
        const Dx9Scene& scene = m_context.scene;
        f32 color[4], time[4] = {m_time, m_time, m_time, m_time};
        ToFloats(draw.color, color);

        // A program of the material's own may read more lights than there are.
        const u32 least = m_pass->vertexProgram ? DX9_LIGHTS_OF_A_KIND : 0;
        Set(DX9_LIGHT_AMBIENT, m_lights.ambient, 1);
        for (u32 i = 0; i < std::max({m_lights.directionalCount, least, 1u}); ++i) {
            const Dx9Light* light = i < m_lights.directionalCount ? m_lights.directional[i] : nullptr;
            Set(DX9_LIGHT_DIR_DIR + i, light ? light->vector : NOTHING, 1);
            Set(DX9_LIGHT_DIR_DIFFUSE + i, light ? light->diffuse : NOTHING, 1);
        }
        for (u32 i = 0; i < std::max(m_lights.pointCount, least); ++i) {
            const Dx9Light* light = i < m_lights.pointCount ? m_lights.point[i] : nullptr;
            Set(DX9_LIGHT_PT_POS + i, light ? light->vector : NOTHING, 1);
            Set(DX9_LIGHT_PT_DIFFUSE + i, light ? light->diffuse : NOTHING, 1);
        }
        Set(DX9_MODEL_COLOR, color, 1);
        Set(DX9_TIME, time, 1);
        Set(DX9_HAZE_COLOR, scene.fogFloats, 1);
        Set(DX9_HAZE_HEIGHT, scene.haze.data(), 1);
        Set(DX9_HAZE_PARAMS, scene.fog, 1);
        Set(DX9_CAMERA_POSITION, m_eye, 1);
        Set(DX9_PROJECTION, m_projection);
        Set(DX9_VIEW, m_view);
        Set(DX9_VIEW_PROJ, m_viewProjection);

        Matrix world = {{{}, {}, {}, {0, 0, 0, 1}}};
        std::memcpy(world.m, worlds[0], sizeof(worlds[0]));
        Set(DX9_BONES, worlds[0], 3 * u32(worlds.size()));
        Set(DX9_WORLD, world);
        if (m_bindings[DX9_WORLD_VIEW])
            Set(DX9_WORLD_VIEW, m_view * world);
        // Where some draws have no shader, all multiply in the device's order, so that they give the same depths.
        if (m_bindings[DX9_WORLD_VIEW_PROJ])
            Set(DX9_WORLD_VIEW_PROJ, m_fixed ? m_projection * (m_view * world) : m_viewProjection * world);

        for (const Dx9ConstantBinding& binding : m_shader->constants)
            if (const f32* value = binding.id < DX9_CONSTANTS ? nullptr : FindNamed(draw, binding.id - DX9_CONSTANTS))
                Dx9SetVertexConstants(m_context, binding.first, 1, value);
    }

    // The model's own value, or the device's.
    const f32* FindNamed(const DdiDraw& draw, u32 constant) const {
        const DdiConstantOverride* end = draw.overrides + draw.overrideCount;
        const DdiConstantOverride* found = std::lower_bound(
            draw.overrides, end, constant, [](const DdiConstantOverride& a, u32 id) { return a.constantId < id; });
        if (found != end && found->constantId == constant)
            return found->value;
        return constant < m_constantCount ? m_constants[constant] : nullptr;
    }

    void SetPixelConstants(const DdiDraw& draw) {
        f32 color[4];
        ToFloats(draw.color, color);
        const Dx9Light* light = m_lights.directionalCount ? m_lights.directional[0] : nullptr;
        for (const Dx9ConstantBinding& binding : m_pass->pixelProgram->constants) {
            const f32* value = nullptr;
            switch (binding.id) {
                case DX9_LIGHT_AMBIENT:     value = m_lights.ambient; break;
                case DX9_LIGHT_DIR_DIFFUSE: value = light ? light->diffuse : NOTHING; break;
                case DX9_LIGHT_DIR_DIR:     value = light ? light->vector : NOTHING; break;
                case DX9_MODEL_COLOR:       value = color; break;
                case DX9_HAZE_COLOR:        value = m_context.scene.fogFloats; break;
                case DX9_HAZE_PARAMS:       value = m_context.scene.fog; break;
                default:
                    if (binding.id < DX9_CONSTANTS)
                        continue;
                    value = FindNamed(draw, binding.id - DX9_CONSTANTS);
            }
            Dx9SetPixelConstant(m_context, binding.first, value ? value : NOTHING);
        }
    }

    void SetTransforms(const DdiDraw& draw, bool isFixed) {
        const GrMatrix44* matrices =
            GrTransGetTexMatrices(draw.modelId, m_pass->wordCount, m_pass->transforms, m_pass->isCameraSpace);
        for (u32 i = 0; i < m_pass->wordCount; ++i) {
            if (m_pass->transforms[i] >= 0 && isFixed)
                m_fixed->SetTextureMatrix(i, matrices[i]);
            else if (m_pass->transforms[i] >= 0 && m_bindings[DX9_TEX_TRANS + i])
                Set(DX9_TEX_TRANS + i, Transposed(matrices[i]));
        }
    }

    void SetBumps(const DdiDraw& draw) {
        const f32(*bumps)[4] = GrTransGetBumpMatrices(draw.modelId, m_pass->wordCount, m_pass->transforms);
        for (u32 stages = m_pass->bumpStages; stages; stages &= stages - 1) {
            u32 stage = u32(std::countr_zero(stages));
            for (u32 k = 0; k < 4; ++k)
                m_device.SetTextureStageState(stage, D3DTSS_BUMPENVMAT00 + k, std::bit_cast<u32>(bumps[stage][k]));
        }
    }

    DdiDeviceContext& m_context;
    IDirect3DDevice9& m_device;
    Dx9DrawState&     m_state;
    const Collector&  m_records;
    std::optional<Dx8Fixed> m_fixed;              // on Direct3D 8

    const Dx9Pass* m_pass = nullptr;
    u32 m_passIndex = 0;
    const DdiTextureSet* m_textures = nullptr;    // bound for this pass

    Dx9Lights m_lights;
    u32  m_drawFlags = 0;                         // those that this Direct3D heeds
    u32  m_lightMask = 0;
    bool m_noDirectional = false;

    const Dx9VertexShader* m_shader = nullptr;
    const Dx9ConstantBinding* m_bindings[DX9_CONSTANTS] = {};
    const f32 (*m_constants)[4];                  // the device's named ones
    u32 m_constantCount;
    f32 m_time;

    u32    m_snapshot = 0xFFFFFFFF;
    Matrix m_view, m_projection, m_viewProjection;
    f32    m_eye[4];

    u32 m_drawCount = 0, m_firstPassTextureSets = 0, m_textureSets = 0;
};

}  // namespace

void Dx9LightSet(DdiDeviceContext& context, const DdiLight& packet) {
    ASSERT(packet.slot < DX9_LIGHTS && packet.kind <= 1);
    Dx9Light& light = context.lights[packet.slot];
    light.isPoint = packet.kind == 1;
    for (int i = 0; i < 3; ++i) {
        light.vector[i] = packet.vector[i];
        light.diffuse[i] = packet.diffuse[2 - i];
        light.ambient[i] = packet.ambient[2 - i];
    }
    // Shaders test the range; a light without one has the largest that a square still fits into.
    f32 range = packet.rangeEnd <= LIGHT_RANGE_MAX ? packet.rangeEnd : LIGHT_RANGE_MAX;
    light.vector[3] = light.isPoint ? range / 32 : 0;
    light.isAttenuated = packet.rangeStart < LIGHT_RANGE_MAX;
    light.diffuse[3] = light.isPoint ? range : 0;
}

u32 Dx9DrawBatch(DdiDeviceContext& context, const DdiBatch& packet) {
    if (u32 result = Dx9DevBeginScene(context))
        return result;
    if (context.resetRequested)
        return DDI_DRIVER_ERROR;
    static Collector records;                     // keeps its room from batch to batch
    context.inBatch = true;
    records.Collect(context, packet);
    if (records.Count()) {
        BatchDrawer(context, records).Run();
        Dx9BufferUnbind(context);
        Dx9UnbindTextures(context);
        Dx9SetPixelShader(context, nullptr);
        Dx9DevCheck(context.device->SetVertexShader(nullptr));
        context.draw.vertexShader = nullptr;
    }
    context.inBatch = false;
    return context.resetRequested ? DDI_DRIVER_ERROR : context.lost ? DDI_DEVICE_LOST : DDI_OK;
}
