/*
 * Moves the device's render, texture-stage and sampler states from one group of settings to the
 * next with few device calls. Constant tables hold the defaults, a Dx9StateSet holds the wanted
 * deviations, and the cache in `context.materialStates` remembers what was applied last. The three
 * apply functions hand these to the shared `Apply` template, which sends only the differences. The
 * comparison relies on the cache matching the device, which Dx9ResetDeviceState establishes by
 * sending every default and clearing the cache.
 */
#include "Engine/Dx9/Dx9Dev.h"

#include <bit>

namespace {

struct StateValue { u32 state, value; };
// A state needs a row in its table before a material may use it: the masks built from these tables
// are what Dx9StateHasDefault tests and `Apply` asserts.
constexpr StateValue RENDER_DEFAULTS[] = {
    {D3DRS_FILLMODE, D3DFILL_SOLID}, {D3DRS_ALPHATESTENABLE, 0}, {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_DESTBLEND, D3DBLEND_ZERO}, {D3DRS_CULLMODE, D3DCULL_CCW}, {D3DRS_ALPHAREF, 0},
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS}, {D3DRS_ALPHABLENDENABLE, 0}, {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILFUNC, D3DCMP_ALWAYS},
};
constexpr StateValue STAGE_DEFAULTS[] = {         // except for the first stage, see below
    {D3DTSS_COLOROP, D3DTOP_DISABLE}, {D3DTSS_COLORARG1, D3DTA_TEXTURE}, {D3DTSS_COLORARG2, D3DTA_CURRENT},
    {D3DTSS_ALPHAOP, D3DTOP_DISABLE}, {D3DTSS_ALPHAARG1, D3DTA_TEXTURE}, {D3DTSS_ALPHAARG2, D3DTA_CURRENT},
    {D3DTSS_BUMPENVMAT00, 0}, {D3DTSS_BUMPENVMAT01, 0}, {D3DTSS_BUMPENVMAT10, 0}, {D3DTSS_BUMPENVMAT11, 0},
    {D3DTSS_TEXTURETRANSFORMFLAGS, 0},
};
constexpr StateValue SAMPLER_DEFAULTS[] = {
    {D3DSAMP_ADDRESSU, D3DTADDRESS_WRAP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_WRAP}, {D3DSAMP_MAGFILTER, D3DTEXF_POINT},
    {D3DSAMP_MINFILTER, D3DTEXF_POINT}, {D3DSAMP_MIPFILTER, D3DTEXF_NONE}, {D3DSAMP_MIPMAPLODBIAS, 0},
    {D3DSAMP_MAXANISOTROPY, 1},
};

// `values` is indexed by state number, so table rows can be in any order. State numbers must be
// below 64; since the tables are constexpr, a larger one fails to compile.
struct Defaults {
    u64 mask = 0;
    u32 values[64] = {};

    template <u32 N>
    constexpr explicit Defaults(const StateValue (&rows)[N]) {
        for (const StateValue& row : rows)
            Set(row.state, row.value);
    }
    constexpr void Set(u32 state, u32 value) {
        mask |= u64(1) << state;
        values[state] = value;
    }
};

// Replaces only values of states that STAGE_DEFAULTS already lists, so the mask is the same for
// all stages. Dx9StateHasDefault relies on that.
constexpr Defaults MakeFirstStageDefaults() {
    Defaults defaults(STAGE_DEFAULTS);
    defaults.Set(D3DTSS_COLOROP, D3DTOP_MODULATE);
    defaults.Set(D3DTSS_ALPHAOP, D3DTOP_SELECTARG1);
    return defaults;
}

constexpr Defaults s_renderDefaults(RENDER_DEFAULTS);
constexpr Defaults s_stageDefaults(STAGE_DEFAULTS), s_firstStageDefaults = MakeFirstStageDefaults();
constexpr Defaults s_samplerDefaults(SAMPLER_DEFAULTS);

Dx9StateSet MakeStateSet(std::initializer_list<StateValue> rows) {
    Dx9StateSet set;
    for (const StateValue& row : rows)
        set.Set(row.state, row.value);
    return set;
}

// Calls `visit(state)` for each bit in the mask, starting with the lowest.
template <typename Visit>
void ForEachState(u64 mask, Visit visit) {
    // Each step clears the lowest set bit: 1100 becomes 1000, then 0.
    for (; mask; mask &= mask - 1)
        visit(u32(std::countr_zero(mask)));
}

// Sends the states whose values change. All states that aren't in the set return to their defaults.
template <typename Send>
void Apply(Dx9StateCache& cache, const Defaults& defaults, const Dx9StateSet& states, Send send) {
    ASSERT(!((cache.mask | states.mask) & ~defaults.mask));
    // The second pass below reads one value per mask bit without a bounds check, so the counts
    // must agree.
    ASSERT(u32(std::popcount(states.mask)) == states.values.size());
    // Reset the states that are no longer set.
    ForEachState(cache.mask & ~states.mask, [&](u32 state) { Dx9DevCheck(send(state, defaults.values[state])); });
    // Send the others if they have changed.
    const u32* nextValue = states.values.data();
    // Bits are visited in ascending order, which is also the order of the packed values, so
    // advancing the pointer keeps both in step.
    ForEachState(states.mask, [&](u32 state) {
        const u32 value = *nextValue++;
        const u32 current = cache.mask >> state & 1 ? cache.values[state] : defaults.values[state];
        if (value != current)
            Dx9DevCheck(send(state, value));
        // Store the value even if nothing was sent. If the state was at its default, the cached
        // element may be left over from an earlier set, and the next call would compare against
        // it.
        cache.values[state] = value;
    });
    // Both passes need the previous mask, so it is replaced last.
    cache.mask = states.mask;
}

}  // namespace

// The number of set bits below `state` is its index in `values`. With states 19 and 27 present,
// state 20 has one lower bit and is inserted at index 1. `state` must be below 64.
void Dx9StateSet::Set(u32 state, u32 value) {
    u64 bit = u64(1) << state;
    auto position = values.begin() + std::popcount(mask & (bit - 1));
    if (mask & bit)
        *position = value;
    else
        values.insert(position, value);
    mask |= bit;
}

u32 Dx9StateSet::Get(u32 state, u32 defaultValue) const {
    u64 bit = u64(1) << state;
    return mask & bit ? values[size_t(std::popcount(mask & (bit - 1)))] : defaultValue;
}

bool Dx9StateHasDefault(Dx9StateType type, u32 state) {
    u64 mask = s_samplerDefaults.mask;
    if (type == Dx9StateType::Render)
        mask = s_renderDefaults.mask;
    else if (type == Dx9StateType::Stage)
        mask = s_stageDefaults.mask;
    // The range check comes first because shifting by 64 or more is undefined.
    return state < 64 && mask >> state & 1;
}

void Dx9ApplyRenderStates(DdiDeviceContext& context, const Dx9StateSet& states) {
    Apply(context.materialStates.render, s_renderDefaults, states,
          [&](u32 state, u32 value) { return context.device->SetRenderState(state, value); });
}

void Dx9ApplyStageStates(DdiDeviceContext& context, u32 stage, const Dx9StateSet& states) {
    Apply(context.materialStates.stages[stage], stage == 0 ? s_firstStageDefaults : s_stageDefaults, states,
          [&](u32 state, u32 value) { return context.device->SetTextureStageState(stage, state, value); });
}

void Dx9ApplySamplerStates(DdiDeviceContext& context, u32 stage, const Dx9StateSet& states) {
    Apply(context.materialStates.samplers[stage], s_samplerDefaults, states,
          [&](u32 state, u32 value) { return context.device->SetSamplerState(stage, state, value); });
}

void Dx9SetFixedFunctionState(DdiDeviceContext& context) {
    static const Dx9StateSet RENDER = MakeStateSet({{D3DRS_ALPHABLENDENABLE, 1},
                                                    {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
                                                    {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}});
    // D3DTSS_ALPHAARG2 isn't listed and so returns to D3DTA_CURRENT, which means the diffuse
    // colour in stage 0.
    static const Dx9StateSet STAGE = MakeStateSet({{D3DTSS_COLOROP, D3DTOP_MODULATE},
                                                   {D3DTSS_COLORARG1, D3DTA_TEXTURE},
                                                   {D3DTSS_COLORARG2, D3DTA_DIFFUSE},
                                                   {D3DTSS_ALPHAOP, D3DTOP_MODULATE},
                                                   {D3DTSS_ALPHAARG1, D3DTA_TEXTURE}});
    static const Dx9StateSet SAMPLER =
        MakeStateSet({{D3DSAMP_MAGFILTER, D3DTEXF_POINT}, {D3DSAMP_MINFILTER, D3DTEXF_POINT}});
    Dx9SetPixelShader(context, nullptr);
    Dx9ApplyRenderStates(context, RENDER);
    Dx9ApplySamplerStates(context, 0, SAMPLER);
    Dx9ApplyStageStates(context, 0, STAGE);
}

void Dx9ResetDeviceState(DdiDeviceContext& context) {
    IDirect3DDevice9& device = *context.device.Get();
    // An empty cache means that everything is at its default. The loops below make this true by
    // calling the device directly; `Apply` would find no differences and send nothing.
    context.materialStates = {};
    ForEachState(s_renderDefaults.mask,
                 [&](u32 state) { device.SetRenderState(state, s_renderDefaults.values[state]); });
    // The device has one stage more than materials use.
    for (u32 stage = 0; stage <= DX9_STAGE_COUNT; ++stage) {
        ForEachState(s_samplerDefaults.mask,
                     [&](u32 state) { device.SetSamplerState(stage, state, s_samplerDefaults.values[state]); });
        const Defaults& defaults = stage == 0 ? s_firstStageDefaults : s_stageDefaults;
        ForEachState(defaults.mask,
                     [&](u32 state) { device.SetTextureStageState(stage, state, defaults.values[state]); });
    }
    Dx9ResendConstants(context);
}
