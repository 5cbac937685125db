/*
 * Ties each kind of service to a text id and to the account features that count its uses, in both
 * directions.
 */
#include "Ui/UiAccountFeature.h"
#include "Game/Client/AcctCli.h"

namespace {

struct Service {
    u32 nameId;
    u32 feature, secondFeature = 0;
};
// Kind 3 adds up features 2 and 44; a missing second feature is 0.
constexpr Service SERVICES[UI_FEATURE_KIND_COUNT] = {{2076, 5}, {78987, 36}, {2077, 4}, {2074, 2, 44}, {2075, 3, 45}};

const Service& GetService(u32 kind) {
    ASSERT(kind < UI_FEATURE_KIND_COUNT);
    return SERVICES[kind];
}

}  // namespace

u32 UiAccountFeatureGetCount(u32 kind) {
    const auto [nameId, feature, secondFeature] = GetService(kind);
    return AcctCliGetFeatureAvailable(feature) + (secondFeature ? AcctCliGetFeatureAvailable(secondFeature) : 0);
}

u32 UiAccountFeatureGetNameId(u32 kind) { return GetService(kind).nameId; }

u32 UiAccountFeatureKindOf(u32 feature) {
    // Feature 0 must not match the empty second entries, so it gives UI_FEATURE_KIND_NONE.
    for (u32 kind = 0; feature && kind < UI_FEATURE_KIND_COUNT; ++kind)
        if (SERVICES[kind].feature == feature || SERVICES[kind].secondFeature == feature)
            return kind;
    return UI_FEATURE_KIND_NONE;
}
