/*
 * Draws a background colour with translucent models over it, and picks the music that goes with
 * them. SetStyle only sets targets, for the colour and for one weight per model; Draw moves the
 * current values towards them by the elapsed time. A selected entry that belongs to a theme
 * overrides the style of the page. The destructor puts the music back to the default.
 */
#include "Ui/Store/StoreBackdrop.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Sound/Snd.h"
#include "Ui/Store/StoreControls.h"
#include "Ui/Store/StoreEntries.h"

namespace {

constexpr u32 MUSIC_STATE_BY_KEY = 4, MUSIC_DEFAULT = 0xF1145736;

struct Theme {
    StoreBackdrop::Style style;
    u32 music;
};
constexpr Theme FIRST_CAMPAIGN = {.style = {.model = 0, .color = {4, 16, 97}}, .music = 0xA916DEDA};
constexpr Theme SECOND_CAMPAIGN = {.style = {.model = 1, .color = {95, 66, 22}}, .music = 0x41BDBC26};
constexpr Theme THIRD_CAMPAIGN = {.style = {.model = 3, .color = {113, 63, 106}}, .music = 0x6838B489};
constexpr Theme EXPANSION = {.style = {.model = 2, .color = {60, 25, 39}}, .music = MUSIC_DEFAULT};

// Returns the theme of the campaign that the entry belongs to, or null for other entries.
const Theme* FindTheme(u32 entry) {
    // The catalogue begins with the editions of each campaign.
    constexpr u32 lastOfFirstCampaign = 6, lastOfSecondCampaign = 13, lastOfThirdCampaign = 15;
    // Each test relies on those before it: entry 10 is above 6 and at most 13, so it belongs to
    // the second campaign.
    if (entry <= lastOfFirstCampaign)
        return &FIRST_CAMPAIGN;
    if (entry <= lastOfSecondCampaign)
        return &SECOND_CAMPAIGN;
    if (entry <= lastOfThirdCampaign)
        return &THIRD_CAMPAIGN;
    if (entry <= STORE_ENTRY_EXPANSION)
        return &EXPANSION;

    if (STORE_FIRST_CAMPAIGN_WITH_EXTRAS.Contains(entry) || STORE_FIRST_CAMPAIGN_WITH_EXTRAS_2.Contains(entry))
        return &FIRST_CAMPAIGN;
    switch (entry) {
    case STORE_ENTRY_SKILL_PACK: return &FIRST_CAMPAIGN;
    case STORE_ENTRY_SECOND_SKILL_PACK: return &SECOND_CAMPAIGN;
    case STORE_ENTRY_THIRD_SKILL_PACK: return &THIRD_CAMPAIGN;
    default: return nullptr;
    }
}

// Clamps before converting, because converting a negative or too large float to u32 is undefined.
u32 ToByte(f32 value) { return u32(std::clamp(value, 0.f, 255.f)); }

GrColor ToOpaqueColor(const Vec3& color) {
    // Packs the colour as alpha, red, green, blue: {4, 16, 97} becomes 0xFF041061.
    return 0xFF000000 | ToByte(color.x) << 16 | ToByte(color.y) << 8 | ToByte(color.z);
}

}  // namespace

StoreBackdrop::StoreBackdrop() {
    for (u32 i = 0; i < STORE_MODEL_COUNT; ++i) {
        m_weights[i].smoothTime = STORE_FADE_SECONDS;
        // The model files have consecutive ids, in the order that Style::model counts them.
        m_models[i].reset(ModelCreate(FileIdToName(STORE_FILE_FIRST_MODEL + i), {},
                                      MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR));
    }
}

StoreBackdrop::~StoreBackdrop() { SndSetMusicState(MUSIC_STATE_BY_KEY, MUSIC_DEFAULT); }

void StoreBackdrop::SetStyle(const Style& pageStyle, u32 entry) {
    const Theme* theme = FindTheme(entry);
    // Without a theme the music is left as it is, so it goes on playing when the player moves to
    // such an entry.
    if (theme)
        SndSetMusicState(MUSIC_STATE_BY_KEY, theme->music);
    const Style& style = theme ? theme->style : pageStyle;
    m_color.target = style.color;
    // The comparison gives 1 for the chosen model and 0 for the others, so one fades in while the
    // rest fade out.
    for (u32 i = 0; i < STORE_MODEL_COUNT; ++i)
        m_weights[i].target = i == style.model;
}

// Clears the frame with the background colour and draws the models, which fade into each other when the style changes.
void StoreBackdrop::Draw(HFrame frame, f32 seconds) {
    constexpr f32 fieldOfView = 75 * PI / 180, farDistance = 1000;
    constexpr Vec3 camera = {-60, 0, 0};
    m_color.Step(seconds);
    GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, ToOpaqueColor(m_color.current));

    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransLookAt(GR_TRANS_VIEW, camera, {}, {0, 0, -1});
    FrameSetPerspective(frame, 0, fieldOfView, farDistance);
    ModelPushView();
    // The direction has to agree with GrTransLookAt above: from x = -60 towards the origin is {1,
    // 0, 0}.
    ModelViewChanged(camera, {1, 0, 0});
    for (u32 i = 0; i < STORE_MODEL_COUNT; ++i)
        DrawModel(i, seconds);
    ModelPopView();
}

void StoreBackdrop::DrawModel(u32 i, f32 seconds) {
    constexpr f32 maxAlpha = 102;                 // the models are always translucent
    // Steps the weight before the early return, so that a fade also advances while the model is
    // invisible or still loading.
    m_weights[i].Step(seconds);
    // A weight of 0.5 gives an alpha of 51. Below 1/102 it is cut to 0, and the model isn't
    // rendered at all.
    const u32 alpha = ToByte(m_weights[i].current * maxAlpha);
    HModel model = m_models[i].get();
    if (!alpha || !model || !ModelIsLoaded(model))
        return;
    std::vector<HGrModel> parts;
    ModelSetAlpha(model, alpha);
    ModelRender(model, &parts, seconds, 0);
    if (parts.empty())
        return;
    const u32 count = u32(parts.size());
    GrModelsCaptureView(count, parts.data());
    GrDevRenderModels(nullptr, count, parts.data(), 0);
}
