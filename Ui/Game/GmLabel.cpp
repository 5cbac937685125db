#include "Ui/Game/GmLabel.h"
#include "Engine/Controls/CtlText.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Game/GmApi.h"
#include "Ui/UiPage.h"

namespace {

// The ids of the two lines and of the timers that show them. The other timers create the map's title and end the label.
enum : u32 { TITLE, SUBTITLE, MAP_TITLE, END };
HFrame s_activeLabel = 0;                       // the label that isn't fading out

CaptionMsg GetMapCaption();

class CLabel : public CUiPage {
public:
    // Without a caption, shows the map's title after a delay. The title is created only then, because the server may
    // send the guild that owns the map after the map itself.
    void OnCreate(FrameArg captionOrNull) override {
        constexpr f32 mapTitleDelay = 3;
        UiIgnoreMouse(frame);
        if (captionOrNull)
            AddLines(captionOrNull.Ref<const CaptionMsg>());
        else
            FrameSetTimer(frame, MAP_TITLE, mapTitleDelay);
    }
    void OnDestroy() override {
        if (s_activeLabel == frame)
            s_activeLabel = 0;
    }

    void OnTimer(const FrameTimerMsg& timer) override {
        constexpr f32 fadeSeconds = 2;
        if (timer.id == MAP_TITLE)
            AddLines(GetMapCaption());
        else if (timer.id == END)
            FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, fadeSeconds);
        else
            FrameAnimateAlpha(Child(timer.id), 0, 0, 1, fadeSeconds);
    }

    void OnLayoutChildren(const FrameClientSizeMsg& screen) override {
        constexpr f32 gap = 12;
        if (!Child(TITLE))
            return;                             // the map's title hasn't been created yet
        const FrameSize title = FrameGetDesiredSize(Child(TITLE), screen.Size());
        const FrameSize subtitle = FrameGetDesiredSize(Child(SUBTITLE), screen.Size());
        const f32 bottom = (screen.height - title.height - subtitle.height - gap) / 2;
        FrameSetRect(Child(SUBTITLE), {(screen.width - subtitle.width) / 2, bottom}, subtitle);
        FrameSetRect(Child(TITLE), {(screen.width - title.width) / 2, bottom + subtitle.height + gap}, title);
    }

private:
    // The title fades in immediately, and the subtitle a second later.
    void AddLines(const CaptionMsg& caption) {
        constexpr u32 titleFont = 10, style = CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;
        constexpr f32 subtitleDelay = 1, defaultSeconds = 4;
        const std::optional<GrColor> color = caption.color ? std::optional(caption.color) : std::nullopt;
        const u32 subtitleFont = caption.isSubtitleBig ? UI_FONT_HEADING : UI_FONT_BANNER;
        UiStyleText(AddText(TITLE, caption.title, style), titleFont, color);
        UiStyleText(AddText(SUBTITLE, caption.subtitle, style), subtitleFont, color);
        for (u32 line : {TITLE, SUBTITLE})
            FrameSetAlpha(Child(line), 0);
        FrameSetTimer(frame, TITLE, 0);
        FrameSetTimer(frame, SUBTITLE, subtitleDelay);
        FrameSetTimer(frame, END, caption.seconds > 0 ? caption.seconds : defaultSeconds);
    }
};

HFrame ShowLabel(HFrame parent, u32 childId, const CaptionMsg* captionOrNull) {
    GmLabelRemoveAll();
    return s_activeLabel = FrameCreate(parent, FRAME_STYLE_FILL, childId, UiCtlInstance<CLabel>, captionOrNull);
}

const char16_t* FormatGuildName(const char16_t* name, const char16_t* tag) {
    constexpr u32 nameAndTagText = 510;
    return name && tag ? TextEncodeIdArgs(nameAndTagText, {{TextStr1, name}, {TextStr2, tag}}) : nullptr;
}

// Returns the name of the guild whose hall the current map is, or the type of any other map. Null: no subtitle.
const char16_t* GetMapSubtitle(u32 kind) {
    // Text ids by the map's kind. 0: none.
    static constexpr u32 kindTexts[] = {819,   23682, 23681, 0,     0,     31435, 31435, 818, 1213,  820,
                                        32240, 31434, 23682, 32241, 23681, 23682, 0,     0,   71287, 77605};
    if (const u32 guild = kind == MAP_KIND_GUILD_HALL ? GuCliGetMapGuildIndex() : 0)
        return FormatGuildName(GuCliGetGuildName(guild), GuCliGetGuildTag(guild));
    return kind < std::size(kindTexts) && kindTexts[kind] ? TextEncodeId(kindTexts[kind]) : nullptr;
}

// Some outposts can be held by a guild. If one is, adds the guild's name to the subtitle.
void AddOwner(CaptionMsg& caption, u32 map) {
    constexpr u32 controlledByText = 33061;
    const bool canHaveOwner = ConstMissionGet(map).hallLevel && caption.subtitle;
    const GuildHallRecord* owner = canHaveOwner ? GuCliFindHallRecord(map) : nullptr;
    if (!owner)
        return;
    const char16_t* guild = FormatGuildName(owner->name, owner->tag);
    caption.subtitle = TextEncodeIdArgs(controlledByText, {{TextEncoded1, caption.subtitle}, {TextEncoded2, guild}});
    caption.isSubtitleBig = true;
}

CaptionMsg GetMapCaption() {
    const u32 map = MsCliGetMapId(), kind = GmApiMapCategory(map);
    CaptionMsg caption = {
        .title = TextEncodeId(ConstMissionGet(map).name),
        .subtitle = GetMapSubtitle(kind),
        .isSubtitleBig = kind == MAP_KIND_GUILD_HALL,
        .seconds = 6,
        .color = 0,                             // the font's colour
    };
    AddOwner(caption, map);
    return caption;
}

}  // namespace

HFrame GmLabelShow(HFrame parent, u32 childId, const CaptionMsg& caption) {
    return ShowLabel(parent, childId, &caption);
}

void GmLabelShowMapTitle(HFrame parent, u32 childId) {
    constexpr u32 combatKindsWithTitle[] = {MAP_KIND_EXPLORABLE_AREA, 14, 18}, mapWithoutTitle = 646;
    const u32 map = MsCliGetMapId();
    const bool isOutpost = MsCliGetInstanceType() == MS_OUTPOST;
    const bool hasTitle = isOutpost || std::ranges::count(combatKindsWithTitle, GmApiMapCategory(map));
    if (hasTitle && map != mapWithoutTitle && ConstMissionGet(map).name != TextIdNone)
        ShowLabel(parent, childId, nullptr);
}

void GmLabelRemoveAll() {
    const HFrame label = std::exchange(s_activeLabel, 0);
    if (!label)
        return;
    for (u32 timer : {TITLE, SUBTITLE, MAP_TITLE, END})
        FrameKillTimer(label, timer);
    FrameAnimateAlpha(label, FRAME_FADE_DESTROY, 1, 0, 1);
}
