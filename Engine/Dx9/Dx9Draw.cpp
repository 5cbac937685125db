#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Engine/Dx8/Dx8Fixed.h"
#include "Engine/Dx9/DxClip.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrPerf.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

namespace {

// The brightness of a point light decreases with the distance, to this fraction at the end of its range.
constexpr f32 BRIGHTNESS_AT_RANGE = 1.0f / 32;
constexpr f32 LIGHT_RANGE_MAX = 1e19f;            // its square still fits into a float
constexpr f32 DEPTH_BIAS_PER_PASS = -1 / 65535.0f;
constexpr f32 ZERO[4] = {};
constexpr Dx9Light NO_LIGHT;                      // in place of lights that aren't there
constexpr u32 NO_TEXTURE = 0xFFFFFFFF;            // as an id

struct DrawRecord {
    const DdiDraw*       command;
    const DdiTextureSet* textures;
    const DdiMaterial*   material;
    Dx9Geometry          geometry;
};

// The draw commands of a batch, in the order in which they will be drawn. The renderer gives successive commands the
// same group number if their order doesn't matter. Within such a group, commands with the same vertex format are drawn
// together, because changing the format is slow.
class DrawList {
public:
    // Reads the commands of a batch, and writes their geometry to the device.
    void Build(DdiDeviceContext& context, const DdiBatch& batch) {
        m_records.clear();
        m_order.clear();
        m_groupStart = 0;
        // Textures and materials apply to all draw commands that follow them.
        const DdiTextureSet* textures = nullptr;
        const DdiMaterial* material = nullptr;
        const u8* position = reinterpret_cast<const u8*>(&batch) + batch.size;
        const u8* end = reinterpret_cast<const u8*>(&batch) + batch.total;
        while (position < end) {
            auto* packet = reinterpret_cast<const DdiPacket*>(position);
            ASSERT(packet->size >= sizeof(DdiPacket) && packet->size <= size_t(end - position));
            position += packet->size;
            if (packet->code == DDI_MATERIAL) {
                material = static_cast<const DdiMaterial*>(packet);
            } else if (packet->code == DDI_TEXTURE_SET) {
                textures = static_cast<const DdiTextureSet*>(packet);
            } else if (packet->code == DDI_DRAW_DYNASET || packet->code == DDI_DRAW_GEOSET) {
                ASSERT(textures && material);
                AddDraw(context, {static_cast<const DdiDraw*>(packet), textures, material, {}});
            }
        }
        AddGroup(m_groupStart);
    }

    size_t Count() const { return m_order.size(); }
    const DrawRecord& operator[](size_t i) const { return m_records[m_order[i]]; }

private:
    // Writes the geometry of a draw command to the device, and adds the command to its group. Commands without valid
    // geometry are left out.
    void AddDraw(DdiDeviceContext& context, DrawRecord record) {
        const DdiDraw& command = *record.command;
        if (command.code == DDI_DRAW_GEOSET)
            Dx9BufferOutputGeoset(context, record.material->flags, command, record.geometry);
        else
            Dx9BufferOutputDynaset(context, command, record.geometry);
        if (!record.geometry.vertices)
            return;
        const bool isNewGroup =
            m_groupStart < m_records.size() && m_records[m_groupStart].command->group != command.group;
        if (isNewGroup) {
            AddGroup(m_groupStart);
            m_groupStart = m_records.size();
        }
        m_records.push_back(record);
    }

    // Orders the group that starts at record `first`, so that the device changes the vertex format less often: the
    // records with the group's first format are drawn first, then those with its second and third. All others follow in
    // their original order, because each format takes another pass over the group.
    void AddGroup(size_t first) {
        if (m_records.size() - first == 1) {
            m_order.push_back(u32(first));
            return;
        }
        constexpr u32 maxFormats = 3, otherFormat = maxFormats;           // `otherFormat` is the index of all others
        FvfWord formats[maxFormats] = {};
        m_formatIndices.clear();
        for (size_t i = first; i < m_records.size(); ++i) {
            const FvfWord format = m_records[i].geometry.format;
            u32 formatIndex = 0;
            while (formatIndex < maxFormats && formats[formatIndex] && formats[formatIndex] != format)
                ++formatIndex;
            if (formatIndex != otherFormat)
                formats[formatIndex] = format;
            m_formatIndices.push_back(u8(formatIndex));
        }
        for (u32 formatIndex = 0; formatIndex <= otherFormat; ++formatIndex)
            for (size_t i = 0; i < m_formatIndices.size(); ++i)
                if (m_formatIndices[i] == formatIndex)
                    m_order.push_back(u32(first + i));
    }

    std::vector<DrawRecord> m_records;
    size_t m_groupStart = 0;                      // the first record of the current group
    std::vector<u32> m_order;                     // indices of the records
    std::vector<u8>  m_formatIndices;             // for AddGroup
};

// A matrix for column vectors. Each row fills one register of a shader.
struct Matrix { f32 m[4][4]; };

Matrix Transpose(const GrMatrix44& matrix) {
    Matrix transposed;
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 4; ++c)
            transposed.m[r][c] = matrix.m[c][r];
    return transposed;
}

Matrix operator*(const Matrix& a, const Matrix& b) {
    Matrix out;
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 4; ++c)
            out.m[r][c] = a.m[r][0] * b.m[0][c] + a.m[r][1] * b.m[1][c] + a.m[r][2] * b.m[2][c] + a.m[r][3] * b.m[3][c];
    return out;
}

using WorldMatrices = std::span<const GrMatrixRows>;          // never empty

// The last row of a world matrix is always the same, and therefore isn't stored.
Matrix ToMatrix(const GrMatrixRows& firstThreeRows) {
    Matrix matrix = {{{}, {}, {}, {0, 0, 0, 1}}};
    std::memcpy(matrix.m, firstThreeRows, sizeof(firstThreeRows));
    return matrix;
}

WorldMatrices GetWorldMatrices(const DrawRecord& record) {
    static constexpr GrMatrixRows identity[] = {{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0}};
    if (record.geometry.hasWorldPositions)
        return identity;
    u32 count;
    const GrMatrixRows* matrices =
        GrTransGetWorldMatrices(record.command->modelId, record.command->transformIndex, count);
    ASSERT(count > 0);
    return {matrices, count};
}

// Converts a colour from 0xAARRGGBB to red, green, blue and alpha from 0 to 1.
void ColorToFloats(u32 color, f32 (&out)[4]) {
    for (int i = 0; i < 4; ++i)
        out[i] = f32(color >> (i == 3 ? 24 : 16 - 8 * i) & 0xFF) * (1 / 255.0f);
}

class BatchDrawer {
public:
    BatchDrawer(DdiDeviceContext& context, const DrawList& draws)
        : m_context(context), m_device(*context.device.Get()), m_state(context.drawState), m_draws(draws) {
        m_namedConstants = GrDevGetConstantsById(context.deviceId, m_namedConstantCount);
        m_time = f32(f64(TimeGetFileTime() % TIME_PERIOD) * 1e-7);
        if (IDirect3DDevice8* device = Dx9DevGetDevice8(context))
            m_dx8Fixed.emplace(*device, context.scene);
    }

    void Run() {
        // Draw successive commands with the same material together.
        for (size_t first = 0, end; first < m_draws.Count() && !HasFailed(); first = end) {
            end = first + 1;
            while (end < m_draws.Count() && m_draws[end].material == m_draws[first].material)
                ++end;
            DrawMaterial(first, end);
        }
        GrPerfAdd(GR_PERF_DRAW_CALLS, m_drawCount);
        GrPerfAdd(GR_PERF_TEXTURE_SETS_FIRST_PASS, m_firstPassTextureSets);
        GrPerfAdd(GR_PERF_TEXTURE_SETS, m_textureSets);
    }

private:
    // The time in seconds starts again after eight hours, because larger values would be too imprecise in a float.
    static constexpr u64 TIME_PERIOD = 288'000'000'000;       // file time

    bool HasFailed() const { return m_context.hasDriverFailed || m_context.isLost; }

    // Draws the commands from `first` up to `end`, which have the same material, pass by pass.
    void DrawMaterial(size_t first, size_t end) {
        const Dx9Material& material = Dx9GetMaterialShader(m_context, m_draws[first].material->materialId);
        for (m_passIndex = 0; m_passIndex < material.passes.size(); ++m_passIndex) {
            m_pass = &material.passes[m_passIndex];
            m_boundTextures = nullptr;
            Dx9ApplyPass(m_context, *m_pass);
            for (size_t i = first; i < end && !HasFailed(); ++i)
                Draw(m_draws[i]);
            if (m_dx8Fixed)
                m_dx8Fixed->EndPass();
        }
    }

    // Draws one command with the current pass, after sending the device everything that has changed since the previous
    // draw.
    void Draw(const DrawRecord& record) {
        const DdiDraw& draw = *record.command;
        if (record.textures != m_boundTextures)
            BindTextures(*record.textures);
        bool isLit = record.material->flags & GR_MAT_LIT && !(record.geometry.format & GR_FVF_DIFFUSE);
        // Direct3D 8 ignores the flags for lights (DX_DRAW_ONLY_ON_9), so code for lights has to use `m_drawFlags`. All
        // other code can use `draw.flags`.
        m_drawFlags = draw.flags;
        if (m_dx8Fixed)
            m_drawFlags &= ~u32(DX_DRAW_ONLY_ON_9);
        SelectLights(isLit ? draw.lightMask : 0, m_drawFlags & DX_DRAW_NO_DIRECTIONAL);
        if (draw.snapshotId != m_snapshotId)
            SetCamera(draw.snapshotId);
        const WorldMatrices worldMatrices = GetWorldMatrices(record);
        const bool isFixedFunction = m_dx8Fixed && UseFixedFunction(record, worldMatrices, isLit);
        if (!isFixedFunction && !UseVertexShader(record))
            return;
        SetColorStates(record.material->flags, draw);
        SetDepthStates(record.material->flags, draw);
        if (!isFixedFunction)
            SetConstants(draw, worldMatrices);
        if (m_pass->pixelProgram)
            SetPixelConstants(draw);
        if (m_pass->flags & DX9_PASS_TRANSFORMS && m_pass->texWordCount)
            SetTextureMatrices(draw, isFixedFunction);
        if (m_pass->flags & DX9_PASS_BUMP && m_pass->bumpStages)
            SetBumpMatrices(draw);
        DrawGeometry(record.geometry);
    }

    void DrawGeometry(const Dx9Geometry& geometry) {
        HRESULT result;
        Dx9BufferSetStream(m_context, geometry.vertices);
        if (geometry.indices) {
            Dx9BufferSetIndices(m_context, geometry.indices);
            result = m_device.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, s32(geometry.vertices.FirstElement()), 0,
                                                   geometry.vertexCount, geometry.indices.FirstElement(),
                                                   geometry.indices.count / 3);
        } else {
            result = m_device.DrawPrimitive(D3DPT_TRIANGLELIST, geometry.vertices.FirstElement(),
                                            geometry.vertices.count / 3);
        }
        m_context.hasDriverFailed |= result == D3DERR_DRIVERINTERNALERROR;
        ++m_drawCount;
    }

    void BindTextures(const DdiTextureSet& command) {
        u32 count, ids[DX9_STAGE_COUNT];
        const u32* textureIds;
        GrTextureSetGetIds(command.textureSetId, count, textureIds);
        for (u32 i = 0; i < m_pass->stages.size(); ++i) {
            const s32 textureIndex = m_pass->stages[i].texture;       // -1 if the stage has none
            ids[i] = textureIndex >= 0 && u32(textureIndex) < count ? textureIds[textureIndex] : NO_TEXTURE;
            if (textureIndex >= s32(count))
                LogPrintfOnce(LOG_ERROR, __FILE_NAME__, command.textureSetId,
                              "Material uses texture %d, but its texture set %u has only %u textures.", textureIndex,
                              command.textureSetId, count);
        }
        Dx9TexSetStages(m_context, u32(m_pass->stages.size()), ids, command.distance);
        m_boundTextures = &command;
        ++m_textureSets;
        m_firstPassTextureSets += m_passIndex == 0;
    }

    // Collects the lights whose bits are set in `mask`. If there are too many, those with the highest bits are used.
    // The ambient light is always the sum of all lights, even of those that are otherwise left out.
    void SelectLights(u32 mask, bool noDirectional) {
        if (mask == m_lightMask && noDirectional == m_noDirectional)
            return;
        m_lightMask = mask;
        m_noDirectional = noDirectional;
        m_lights = {};
        for (; mask; mask &= ~std::bit_floor(mask)) {
            const u32 highestBit = u32(std::bit_width(mask)) - 1;
            const Dx9Light& light = m_context.lights[highestBit];
            if (light.isPoint && m_lights.pointCount < DX9_MAX_LIGHTS_PER_TYPE)
                m_lights.point[m_lights.pointCount++] = &light;
            else if (!light.isPoint && !noDirectional && m_lights.directionalCount < DX9_MAX_LIGHTS_PER_TYPE)
                m_lights.directional[m_lights.directionalCount++] = &light;
            for (int i = 0; i < 3; ++i)
                m_lights.ambient[i] += light.ambient[i];
        }
        MoveBrightestLightFirst();
    }

    // Bump mapping only uses the first directional light, so this has to be the brightest one.
    void MoveBrightestLightFirst() {
        const auto getBrightness = [](const Dx9Light* light) {
            return light->diffuse[0] + light->diffuse[1] + light->diffuse[2];
        };
        const std::span directional(m_lights.directional, m_lights.directionalCount);
        if (!directional.empty())
            std::swap(directional[0], *std::ranges::max_element(directional, {}, getBrightness));
    }

    Dx9Fog GetFog(const DdiDraw& draw) const {
        if (!m_context.scene.hasFog || draw.flags & DX_DRAW_NO_FOG)
            return Dx9Fog::None;
        return m_context.scene.hasHaze ? Dx9Fog::Haze : Dx9Fog::Plain;
    }

    // Prepares to draw without a vertex shader. Returns false if the draw needs one.
    bool UseFixedFunction(const DrawRecord& record, WorldMatrices worldMatrices, bool isLit) {
        const FvfWord format = record.geometry.format;
        const DWORD fvf = Dx8Fixed::GetFvf(format, u32(worldMatrices.size()));
        if (!fvf || m_pass->needsShader || GetFog(*record.command) == Dx9Fog::Haze) {
            m_dx8Fixed->EndPass();
            return false;
        }
        m_state.format = 0;                       // SetFVF replaces the vertex declaration for this format
        Dx9DevCheck(m_device.SetFVF(fvf));
        if (m_state.vertexShader) {
            m_state.vertexShader = nullptr;
            Dx9DevCheck(m_device.SetVertexShader(nullptr));
        }
        m_dx8Fixed->BeginPass(*m_pass);
        m_dx8Fixed->SetWorldMatrices(worldMatrices.data(), u32(worldMatrices.size()), format & GR_FVF_BLEND_INDEX);
        m_dx8Fixed->SetLights(isLit && format & GR_FVF_NORMAL ? &m_lights : nullptr);
        return true;
    }

    // Returns null if the device rejects the shader.
    const Dx9VertexShader* GetVertexShader(const DrawRecord& record) const {
        if (m_pass->vertexProgram)
            return m_pass->vertexProgram.get();
        Dx9ShaderKey key;
        key.format = record.geometry.format;
        key.outputs = m_pass->outputs | (m_drawFlags & DX_DRAW_WRAP_LIGHT ? u32(DX9_OUT_WRAP) : 0);
        key.directionalLights = u8(m_lights.directionalCount);
        key.pointLights = u8(m_lights.pointCount);
        key.fog = GetFog(*record.command);
        key.storedProgram = m_pass->storedProgram;
        key.texWordCount = m_pass->texWordCount;
        std::copy(m_pass->texWords, m_pass->texWords + key.texWordCount, key.texWords);
        return Dx9ShaderCacheGetVertexShader(m_context, key);
    }

    // Returns false if the device rejects the shader.
    bool UseVertexShader(const DrawRecord& record) {
        const Dx9VertexShader* shader = GetVertexShader(record);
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
                if (binding.id < DX9_BUILT_IN_COUNT)
                    m_bindings[binding.id] = &binding;
        }
        return true;
    }

    void SetCamera(u32 snapshotId) {
        m_snapshotId = snapshotId;
        GrMatrix44 view, projection;
        GrTransGetCamera(snapshotId, view, projection, m_cameraPosition);
        if (!m_context.scene.clipPlanes.empty()) {
            GrMatrix44 clipped;
            ASSERT(m_context.scene.clipPlanes.size() == 1);
            MatrixObliqueClip(view, projection, m_context.scene.clipPlanes[0], clipped);
            projection = clipped;
        }
        if (m_dx8Fixed)
            m_dx8Fixed->SetCamera(view, projection);
        m_view = Transpose(view);
        m_projection = Transpose(projection);
        m_viewProjection = m_projection * m_view;
    }

    // Sends a state if it has changed. `current` is the value that the device has.
    template <typename Value>
    void SetState(Value& current, std::type_identity_t<Value> value, D3DRENDERSTATETYPE state) {
        if (current != value) {
            current = value;
            Dx9DevCheck(m_device.SetRenderState(state, value));
        }
    }

    // Sets the colour states that depend on both the draw command and the pass.
    void SetColorStates(u32 materialFlags, const DdiDraw& draw) {
        const u32 passFlags = m_pass->flags;
        constexpr u32 alphaChannel = 8, allChannels = 15;
        u32 channels = passFlags & DX9_PASS_ALPHA_ONLY ? alphaChannel : allChannels;
        if (passFlags & DX9_PASS_NO_COLOR)
            channels = 0;
        SetState(m_state.colorWrite, channels, D3DRS_COLORWRITEENABLE);
        // Only materials with one of these flags read the texture factor.
        if (materialFlags & GR_MAT_NO_CONSTANT)
            SetState(m_state.textureFactor, 0, D3DRS_TEXTUREFACTOR);
        else if (materialFlags & GR_MAT_CONSTANT)
            SetState(m_state.textureFactor, draw.color, D3DRS_TEXTUREFACTOR);
        SetState(m_state.hasFog, m_context.scene.hasFog && !(draw.flags & DX_DRAW_NO_FOG), D3DRS_FOGENABLE);
        if (m_context.sampleCount)
            SetState(m_state.hasAntialias, !(draw.flags & DX_DRAW_NO_ANTIALIAS), D3DRS_MULTISAMPLEANTIALIAS);
    }

    bool WritesDepth(u32 materialFlags, const DdiDraw& draw) const {
        constexpr u32 noDepthWrite =
            GR_MAT_STENCIL_UP | GR_MAT_STENCIL_DOWN | GR_MAT_STENCIL_TEST | GR_MAT_NO_DEPTH_WRITE;
        if (m_context.scene.ignoresDepth || materialFlags & noDepthWrite || m_pass->flags & DX9_PASS_NO_DEPTH_WRITE)
            return false;
        if (!(materialFlags & GR_MAT_TRANSLUCENT))
            return true;
        // Translucent surfaces write depth only if the drawing order matters and they aren't being sorted.
        const bool doesOrderMatter = materialFlags & GR_MAT_ORDER_MATTERS, isSorted = draw.flags & DX_DRAW_SORT;
        return doesOrderMatter && !isSorted;
    }

    u32 GetDepthFunction(const DdiDraw& draw) const {
        if (draw.flags & DX_DRAW_DEPTH_EQUAL)
            return D3DCMP_EQUAL;
        if (m_context.scene.ignoresDepth)
            return D3DCMP_ALWAYS;
        // Later passes are only drawn where the first pass is visible, unless one of these flags is set.
        const bool canBeNearer = m_pass->flags & DX9_PASS_LESS_EQUAL || draw.flags & DX_DRAW_DEPTH_LESS_EQUAL;
        return m_passIndex == 0 || canBeNearer ? D3DCMP_LESSEQUAL : D3DCMP_EQUAL;
    }

    // Sets the depth states that depend on both the draw command and the pass.
    void SetDepthStates(u32 materialFlags, const DdiDraw& draw) {
        const bool testsDepth = !(materialFlags & GR_MAT_NO_DEPTH_TEST) && !(m_pass->flags & DX9_PASS_NO_DEPTH_TEST);
        SetState(m_state.depthFunction, GetDepthFunction(draw), D3DRS_ZFUNC);
        SetState(m_state.writesDepth, WritesDepth(materialFlags, draw), D3DRS_ZWRITEENABLE);
        SetState(m_state.testsDepth, testsDepth, D3DRS_ZENABLE);
        SetState(m_state.depthBias,
                 materialFlags & GR_MAT_EXTRA_PASSES ? std::bit_cast<u32>(f32(m_passIndex) * DEPTH_BIAS_PER_PASS) : 0u,
                 D3DRS_DEPTHBIAS);
    }

    // Sets a constant if the vertex shader uses it. A program from a material file may declare more rows than the
    // constant has; the others stay unset.
    void SetConstant(u32 id, const f32* values, u32 rowCount) {
        if (const Dx9ConstantBinding* binding = m_bindings[id])
            Dx9SetVertexConstants(m_context, binding->first, std::min<u32>(binding->count, rowCount), values);
    }
    void SetConstant(u32 id, const Matrix& matrix) { SetConstant(id, matrix.m[0], 4); }

    void SetLightConstants() {
        // Programs from material files may read lights that aren't there. These are set to 0. The first directional
        // light is always set, because texture coordinates may depend on it.
        const u32 minCount = m_pass->vertexProgram ? DX9_MAX_LIGHTS_PER_TYPE : 0;
        const u32 directionalCount = std::max({m_lights.directionalCount, minCount, 1u});
        const u32 pointCount = std::max(m_lights.pointCount, minCount);
        SetConstant(DX9_LIGHT_AMBIENT, m_lights.ambient, 1);
        for (u32 i = 0; i < directionalCount; ++i) {
            const Dx9Light& light = i < m_lights.directionalCount ? *m_lights.directional[i] : NO_LIGHT;
            SetConstant(DX9_LIGHT_DIR_DIR + i, light.vector, 1);
            SetConstant(DX9_LIGHT_DIR_DIFFUSE + i, light.diffuse, 1);
        }
        for (u32 i = 0; i < pointCount; ++i) {
            const Dx9Light& light = i < m_lights.pointCount ? *m_lights.point[i] : NO_LIGHT;
            SetConstant(DX9_LIGHT_PT_POS + i, light.vector, 1);
            SetConstant(DX9_LIGHT_PT_DIFFUSE + i, light.diffuse, 1);
        }
    }

    void SetWorldConstants(WorldMatrices worldMatrices) {
        constexpr u32 registersPerBone = 3;
        const Matrix world = ToMatrix(worldMatrices[0]);
        SetConstant(DX9_BONES, worldMatrices[0], registersPerBone * u32(worldMatrices.size()));
        SetConstant(DX9_WORLD, world);
        if (m_bindings[DX9_WORLD_VIEW])
            SetConstant(DX9_WORLD_VIEW, m_view * world);
        // On Direct3D 8, the device itself transforms the vertices of some passes. Multiply in the same order as it
        // does, or the depths of the passes would differ slightly.
        if (m_bindings[DX9_WORLD_VIEW_PROJ])
            SetConstant(DX9_WORLD_VIEW_PROJ,
                        m_dx8Fixed ? m_projection * (m_view * world) : m_viewProjection * world);
    }

    void SetNamedConstants(const DdiDraw& draw) {
        for (const Dx9ConstantBinding& binding : m_shader->constants) {
            if (binding.id < DX9_BUILT_IN_COUNT)
                continue;
            if (const f32* value = FindNamedConstant(draw, binding.id - DX9_BUILT_IN_COUNT))
                Dx9SetVertexConstants(m_context, binding.first, 1, value);
        }
    }

    // Sets all constants that the vertex shader uses.
    void SetConstants(const DdiDraw& draw, WorldMatrices worldMatrices) {
        SetLightConstants();
        const Dx9Scene& scene = m_context.scene;
        f32 color[4], time[4] = {m_time, m_time, m_time, m_time};
        ColorToFloats(draw.color, color);
        SetConstant(DX9_MODEL_COLOR, color, 1);
        SetConstant(DX9_TIME, time, 1);
        SetConstant(DX9_HAZE_COLOR, scene.fogColorFloats, 1);
        SetConstant(DX9_HAZE_HEIGHT, scene.hazeParams.data(), 1);
        SetConstant(DX9_FOG_PARAMS, scene.fogParams, 1);
        SetConstant(DX9_CAMERA_POSITION, m_cameraPosition, 1);
        SetConstant(DX9_PROJECTION, m_projection);
        SetConstant(DX9_VIEW, m_view);
        SetConstant(DX9_VIEW_PROJ, m_viewProjection);
        SetWorldConstants(worldMatrices);
        SetNamedConstants(draw);
    }

    // Returns the value that the model sets for a named constant, or else the device's value. Null if there is neither.
    const f32* FindNamedConstant(const DdiDraw& draw, u32 constant) const {
        const DdiConstantOverride* end = draw.overrides + draw.overrideCount;
        const DdiConstantOverride* found =
            std::lower_bound(draw.overrides, end, constant,
                             [](const DdiConstantOverride& override, u32 id) { return override.constantId < id; });
        if (found != end && found->constantId == constant)
            return found->value;
        return constant < m_namedConstantCount ? m_namedConstants[constant] : nullptr;
    }

    void SetPixelConstants(const DdiDraw& draw) {
        f32 color[4];
        ColorToFloats(draw.color, color);
        const Dx9Light& light = m_lights.directionalCount ? *m_lights.directional[0] : NO_LIGHT;
        for (const Dx9ConstantBinding& binding : m_pass->pixelProgram->constants) {
            const f32* value = nullptr;
            switch (binding.id) {
                case DX9_LIGHT_AMBIENT:     value = m_lights.ambient; break;
                case DX9_LIGHT_DIR_DIFFUSE: value = light.diffuse; break;
                case DX9_LIGHT_DIR_DIR:     value = light.vector; break;
                case DX9_MODEL_COLOR:       value = color; break;
                case DX9_HAZE_COLOR:        value = m_context.scene.fogColorFloats; break;
                case DX9_FOG_PARAMS:        value = m_context.scene.fogParams; break;
                default:
                    if (binding.id < DX9_BUILT_IN_COUNT)
                        continue;
                    value = FindNamedConstant(draw, binding.id - DX9_BUILT_IN_COUNT);
            }
            Dx9SetPixelConstant(m_context, binding.first, value ? value : ZERO);
        }
    }

    void SetTextureMatrices(const DdiDraw& draw, bool isFixedFunction) {
        const GrMatrix44* matrices =
            GrTransGetTexMatrices(draw.modelId, m_pass->texWordCount, m_pass->transforms, m_pass->isCameraSpace);
        for (u32 i = 0; i < m_pass->texWordCount; ++i) {
            if (m_pass->transforms[i] >= 0 && isFixedFunction)
                m_dx8Fixed->SetTextureMatrix(i, matrices[i]);
            else if (m_pass->transforms[i] >= 0 && m_bindings[DX9_TEX_TRANS + i])
                SetConstant(DX9_TEX_TRANS + i, Transpose(matrices[i]));
        }
    }

    void SetBumpMatrices(const DdiDraw& draw) {
        const GrRow* bumps = GrTransGetBumpMatrices(draw.modelId, m_pass->texWordCount, m_pass->transforms);
        for (u32 stages = m_pass->bumpStages; stages; stages &= stages - 1) {
            u32 stage = u32(std::countr_zero(stages));
            for (u32 element = 0; element < 4; ++element)
                m_device.SetTextureStageState(stage, D3DTSS_BUMPENVMAT00 + element,
                                              std::bit_cast<u32>(bumps[stage][element]));
        }
    }

    DdiDeviceContext& m_context;
    IDirect3DDevice9& m_device;
    Dx9DrawState&     m_state;
    const DrawList&   m_draws;
    std::optional<Dx8Fixed> m_dx8Fixed;           // only on Direct3D 8

    const Dx9Pass* m_pass = nullptr;
    u32 m_passIndex = 0;
    const DdiTextureSet* m_boundTextures = nullptr;           // in this pass

    Dx9DrawLights m_lights;
    u32  m_drawFlags = 0;                         // without those that this version of Direct3D ignores
    u32  m_lightMask = 0;
    bool m_noDirectional = false;

    const Dx9VertexShader* m_shader = nullptr;
    const Dx9ConstantBinding* m_bindings[DX9_BUILT_IN_COUNT] = {};        // by Dx9Constant, null for unused ones
    const GrRow* m_namedConstants;                // of the device, by id
    u32 m_namedConstantCount;
    f32 m_time;

    u32    m_snapshotId = 0xFFFFFFFF;
    Matrix m_view, m_projection, m_viewProjection;
    f32    m_cameraPosition[4];

    u32 m_drawCount = 0, m_firstPassTextureSets = 0, m_textureSets = 0;
};

}  // namespace

void Dx9LightSet(DdiDeviceContext& context, const DdiLight& packet) {
    ASSERT(packet.slot < DX9_LIGHT_COUNT && packet.kind <= GR_LIGHT_POINT);
    Dx9Light& light = context.lights[packet.slot];
    light.isPoint = packet.kind == GR_LIGHT_POINT;
    // The packet's colours are blue, green, red.
    for (int i = 0; i < 3; ++i) {
        light.vector[i] = packet.vector[i];
        light.diffuse[i] = packet.diffuse[2 - i];
        light.ambient[i] = packet.ambient[2 - i];
    }
    // The start of the range only shows whether the light has a range at all.
    light.isAttenuated = packet.rangeStart < LIGHT_RANGE_MAX;
    // Shaders always check the range, so lights without one get the largest possible. The brightness at a distance is
    // brightnessAtDistance1 / distance, which is BRIGHTNESS_AT_RANGE at the end of the range.
    const f32 range = std::min(LIGHT_RANGE_MAX, packet.rangeEnd), brightnessAtDistance1 = range * BRIGHTNESS_AT_RANGE;
    // For shaders, these numbers are the fourth components of the position and of the colour.
    light.vector[3] = light.isPoint ? brightnessAtDistance1 : 0;
    light.diffuse[3] = light.isPoint ? range : 0;
}

u32 Dx9DrawBatch(DdiDeviceContext& context, const DdiBatch& packet) {
    if (u32 result = Dx9DevBeginScene(context))
        return result;
    if (context.hasDriverFailed)
        return DDI_DRIVER_ERROR;
    static DrawList draws;                        // static to reuse its memory
    context.isInBatch = true;
    draws.Build(context, packet);
    if (draws.Count()) {
        BatchDrawer(context, draws).Run();
        Dx9BufferUnbind(context);
        Dx9UnbindTextures(context);
        Dx9SetPixelShader(context, nullptr);
        Dx9DevCheck(context.device->SetVertexShader(nullptr));
        context.drawState.vertexShader = nullptr;
    }
    context.isInBatch = false;
    if (context.hasDriverFailed)
        return DDI_DRIVER_ERROR;
    return context.isLost ? DDI_DEVICE_LOST : DDI_OK;
}
