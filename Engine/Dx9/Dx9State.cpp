#include "Engine/Dx9/Dx9Dev.h"

#include <bit>

namespace {

struct Default { u32 state, value; };
constexpr Default RENDER_DEFAULTS[] = {
    {D3DRS_FILLMODE, D3DFILL_SOLID}, {D3DRS_ALPHATESTENABLE, 0}, {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_DESTBLEND, D3DBLEND_ZERO}, {D3DRS_CULLMODE, D3DCULL_CCW}, {D3DRS_ALPHAREF, 0},
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS}, {D3DRS_ALPHABLENDENABLE, 0}, {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILFUNC, D3DCMP_ALWAYS},
};
constexpr Default STAGE_DEFAULTS[] = {            // of the stages above 0; see below for the first
    {D3DTSS_COLOROP, D3DTOP_DISABLE}, {D3DTSS_COLORARG1, D3DTA_TEXTURE}, {D3DTSS_COLORARG2, D3DTA_CURRENT},
    {D3DTSS_ALPHAOP, D3DTOP_DISABLE}, {D3DTSS_ALPHAARG1, D3DTA_TEXTURE}, {D3DTSS_ALPHAARG2, D3DTA_CURRENT},
    {D3DTSS_BUMPENVMAT00, 0}, {D3DTSS_BUMPENVMAT01, 0}, {D3DTSS_BUMPENVMAT10, 0}, {D3DTSS_BUMPENVMAT11, 0},
    {D3DTSS_TEXTURETRANSFORMFLAGS, 0},
};
constexpr Default SAMPLER_DEFAULTS[] = {
    {D3DSAMP_ADDRESSU, D3DTADDRESS_WRAP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_WRAP}, {D3DSAMP_MAGFILTER, D3DTEXF_POINT},
    {D3DSAMP_MINFILTER, D3DTEXF_POINT}, {D3DSAMP_MIPFILTER, D3DTEXF_NONE}, {D3DSAMP_MIPMAPLODBIAS, 0},
    {D3DSAMP_MAXANISOTROPY, 1},
};

struct Defaults {
    u64 mask = 0;
    u32 values[64] = {};

    template <u32 N>
    constexpr explicit Defaults(const Default (&rows)[N]) {
        for (const Default& row : rows)
            Set(row.state, row.value);
    }
    constexpr void Set(u32 state, u32 value) {
        mask |= u64(1) << state;
        values[state] = value;
    }
};

constexpr Defaults FirstStage() {
    Defaults first(STAGE_DEFAULTS);
    first.Set(D3DTSS_COLOROP, D3DTOP_MODULATE);
    first.Set(D3DTSS_ALPHAOP, D3DTOP_SELECTARG1);
    return first;
}

constexpr Defaults s_render(RENDER_DEFAULTS), s_stage(STAGE_DEFAULTS), s_firstStage = FirstStage(),
                   s_sampler(SAMPLER_DEFAULTS);

// Calls visit(state) for each bit, the lowest first.
template <typename Visit>
void ForEachState(u64 mask, Visit visit) {
    for (; mask; mask &= mask - 1)
        visit(u32(std::countr_zero(mask)));
}

template <typename Send>
void Apply(Dx9StateCache& cache, const Defaults& defaults, const Dx9StateSet& states, Send send) {
    ASSERT(!((cache.mask | states.mask) & ~defaults.mask) && u32(std::popcount(states.mask)) == states.values.size());
    ForEachState(cache.mask & ~states.mask, [&](u32 state) { Dx9DevCheck(send(state, defaults.values[state])); });
    const u32* value = states.values.data();
    ForEachState(states.mask, [&](u32 state) {
        u32 held = cache.mask >> state & 1 ? cache.values[state] : defaults.values[state];
        if (held != *value)
            Dx9DevCheck(send(state, *value));
        cache.values[state] = *value++;
    });
    cache.mask = states.mask;
}

}  // namespace

void Dx9StateSet::Add(u32 state, u32 value) {
    u64 bit = u64(1) << state;
    auto at = values.begin() + std::popcount(mask & (bit - 1));
    if (mask & bit)
        *at = value;
    else
        values.insert(at, value);
    mask |= bit;
}

bool Dx9StateHasDefault(Dx9StateKind kind, u32 state) {
    const Defaults& defaults = kind == Dx9StateKind::Render  ? s_render
                               : kind == Dx9StateKind::Stage ? s_stage
                                                             : s_sampler;
    return state < 64 && defaults.mask >> state & 1;
}

void Dx9ApplyRenderStates(DdiDeviceContext& context, const Dx9StateSet& states) {
    Apply(context.states.render, s_render, states,
          [&](u32 state, u32 value) { return context.device->SetRenderState(state, value); });
}

void Dx9ApplyStageStates(DdiDeviceContext& context, u32 stage, const Dx9StateSet& states) {
    Apply(context.states.stages[stage], stage == 0 ? s_firstStage : s_stage, states,
          [&](u32 state, u32 value) { return context.device->SetTextureStageState(stage, state, value); });
}

void Dx9ApplySamplerStates(DdiDeviceContext& context, u32 stage, const Dx9StateSet& states) {
    Apply(context.states.samplers[stage], s_sampler, states,
          [&](u32 state, u32 value) { return context.device->SetSamplerState(stage, state, value); });
}

void Dx9SetFixedFunctionState(DdiDeviceContext& context) {
    static const Dx9StateSet RENDER = {u64(1) << D3DRS_SRCBLEND | u64(1) << D3DRS_DESTBLEND |
                                           u64(1) << D3DRS_ALPHABLENDENABLE,
                                       {D3DBLEND_SRCALPHA, D3DBLEND_INVSRCALPHA, 1}};
    static const Dx9StateSet STAGE = {0x3E,
                                      {D3DTOP_MODULATE, D3DTA_TEXTURE, D3DTA_DIFFUSE, D3DTOP_MODULATE, D3DTA_TEXTURE}};
    static const Dx9StateSet SAMPLER = {u64(1) << D3DSAMP_MAGFILTER | u64(1) << D3DSAMP_MINFILTER,
                                        {D3DTEXF_POINT, D3DTEXF_POINT}};
    Dx9SetPixelShader(context, nullptr);
    Dx9ApplyRenderStates(context, RENDER);
    Dx9ApplySamplerStates(context, 0, SAMPLER);
    Dx9ApplyStageStates(context, 0, STAGE);
}

void Dx9ResetDeviceState(DdiDeviceContext& context) {
    IDirect3DDevice9& device = *context.device.Get();
    context.states = {};
    ForEachState(s_render.mask, [&](u32 state) { device.SetRenderState(state, s_render.values[state]); });
    for (u32 stage = 0; stage <= DX9_STAGES; ++stage) {
        ForEachState(s_sampler.mask, [&](u32 state) { device.SetSamplerState(stage, state, s_sampler.values[state]); });
        const Defaults& defaults = stage == 0 ? s_firstStage : s_stage;
        ForEachState(defaults.mask,
                     [&](u32 state) { device.SetTextureStageState(stage, state, defaults.values[state]); });
    }
    Dx9ResetConstants(context);
}
