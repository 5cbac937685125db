#include "Ui/UiAccountFeature.h"
#include "Game/Client/AcctCli.h"

namespace {

struct Kind {
    u32 name;
    u32 feature, second = 0;
};
constexpr Kind KINDS[UI_FEATURE_KINDS] = {{2076, 5}, {78987, 36}, {2077, 4}, {2074, 2, 44}, {2075, 3, 45}};

const Kind& KindAt(u32 kind) {
    ASSERT(kind < UI_FEATURE_KINDS);
    return KINDS[kind];
}

}  // namespace

u32 UiAccountFeatureGetCount(u32 kind) {
    const auto [name, feature, second] = KindAt(kind);
    return AcctCliGetFeatureAvailable(feature) + (second ? AcctCliGetFeatureAvailable(second) : 0);
}

u32 UiAccountFeatureGetNameId(u32 kind) { return KindAt(kind).name; }

u32 UiAccountFeatureKindOf(u32 feature) {
    for (u32 kind = 0; feature && kind < UI_FEATURE_KINDS; ++kind)
        if (KINDS[kind].feature == feature || KINDS[kind].second == feature)
            return kind;
    return UI_FEATURE_KIND_NONE;
}
