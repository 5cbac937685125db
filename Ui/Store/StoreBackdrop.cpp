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

// Returns the colour, the scenery and the music of the campaign that the entry belongs to.
std::optional<Theme> FindTheme(u32 entry) {
    // The catalogue begins with the editions of each campaign.
    constexpr u32 lastOfFirstCampaign = 6, lastOfSecondCampaign = 13, lastOfThirdCampaign = 15;
    constexpr u32 musicFirstCampaign = 0xA916DEDA, musicSecondCampaign = 0x41BDBC26, musicThirdCampaign = 0x6838B489;
    if (entry <= lastOfFirstCampaign || entry == STORE_ENTRY_SKILL_PACK ||
        STORE_FIRST_CAMPAIGN_WITH_EXTRAS.Contains(entry) || STORE_FIRST_CAMPAIGN_WITH_EXTRAS_2.Contains(entry))
        return Theme{{0, {4, 16, 97}}, musicFirstCampaign};
    if (entry <= lastOfSecondCampaign || entry == STORE_ENTRY_SKILL_PACK + 1)
        return Theme{{1, {95, 66, 22}}, musicSecondCampaign};
    if (entry <= lastOfThirdCampaign || entry == STORE_ENTRY_SKILL_PACK + 2)
        return Theme{{3, {113, 63, 106}}, musicThirdCampaign};
    if (entry <= STORE_ENTRY_EXPANSION)
        return Theme{{2, {60, 25, 39}}, MUSIC_DEFAULT};
    return {};
}

}  // namespace

StoreBackdrop::StoreBackdrop() {
    for (u32 i = 0; i < STORE_MODEL_COUNT; ++i) {
        m_weights[i].smoothTime = STORE_FADE_SECONDS;
        m_models[i].reset(ModelCreate(FileIdToName(STORE_FILE_FIRST_MODEL + i), {},
                                      MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR));
    }
}

StoreBackdrop::~StoreBackdrop() { SndSetMusicState(MUSIC_STATE_BY_KEY, MUSIC_DEFAULT); }

void StoreBackdrop::SetStyle(const Style& pageStyle, u32 entry) {
    const std::optional<Theme> theme = FindTheme(entry);
    if (theme)
        SndSetMusicState(MUSIC_STATE_BY_KEY, theme->music);
    const Style& style = theme ? theme->style : pageStyle;
    m_color.target = style.color;
    for (u32 i = 0; i < STORE_MODEL_COUNT; ++i)
        m_weights[i].target = i == style.model;
}

// The models fade into each other when the style changes.
void StoreBackdrop::Draw(HFrame frame, f32 seconds) {
    constexpr f32 fieldOfView = 75 * PI / 180, farDistance = 1000, maxAlpha = 102;
    constexpr Vec3 camera = {-60, 0, 0};
    m_color.Step(seconds);
    const auto toByte = [](f32 value) { return u32(std::clamp(value, 0.f, 255.f)); };
    const Vec3& color = m_color.current;
    GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH,
               0xFF000000 | toByte(color.x) << 16 | toByte(color.y) << 8 | toByte(color.z));

    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransLookAt(GR_TRANS_VIEW, camera, {}, {0, 0, -1});
    FrameSetPerspective(frame, 0, fieldOfView, farDistance);
    ModelPushView();
    ModelViewChanged(camera, {1, 0, 0});
    for (u32 i = 0; i < STORE_MODEL_COUNT; ++i) {
        m_weights[i].Step(seconds);
        const u32 alpha = toByte(m_weights[i].current * maxAlpha);
        if (!alpha || !m_models[i] || !ModelIsLoaded(m_models[i].get()))
            continue;
        std::vector<HGrModel> parts;
        ModelSetAlpha(m_models[i].get(), alpha);
        ModelRender(m_models[i].get(), &parts, seconds, 0);
        if (const u32 count = u32(parts.size())) {
            GrModelsCaptureView(count, parts.data());
            GrDevRenderModels(nullptr, count, parts.data(), 0);
        }
    }
    ModelPopView();
}
