#include "Tests/SourceLines.h"

#include <gmock/gmock.h>

#include <regex>

namespace {

// Says what files may include if their path begins with `files`. The first rule that matches a file applies.
struct IncludeRule { std::string files; std::vector<std::string> allowed; };
const std::string EVENTS = "Engine/Frame/Evt", EVERYTHING = "";
const std::vector<std::string> ALL_BUT_WINDOWS = {"Host/", "Base/", "Engine/", "Net/", "Game/", "Item/"};
// `MAP_QUERY` gives a map's layers and sounds access to the whole map, without depending on any of them.
const std::string MAP_QUERY = "Engine/Map/MapQuery.h", TERRAIN_TYPES = "Engine/Terrain/TrnTypes.h";
const std::string MODELS = "Engine/Model/M";                    // without composite character models
const std::string EFFECTS = "Engine/AgentView/Gr", POST_PROCESSING = "Engine/AgentView/PostProc.h";
const std::vector<std::string> DRAWING = {
    "Host/", "Base/", "Engine/Graphics/", "Engine/AgentView/AvDraw.h", EFFECTS, "Engine/AgentView/PostProc"};
const std::vector<IncludeRule> INCLUDE_RULES = {
    {"Host/", {"Host/", "Base/rtl/Types.h"}},

    // Code that starts or updates the program
    {"Base/Patcher/", {EVERYTHING}},
    {"Base/Platform/Main", {EVERYTHING}},
    {"Base/Platform/Pr.", {EVERYTHING}},
    {"Base/Platform/PrDef.", {EVERYTHING}},
    {"Base/Platform/PrRecord.", {EVERYTHING}},
    {"Base/Platform/PrState.", {EVERYTHING}},
    {"Base/", {"Host/", "Base/", EVENTS}},

    {"Net/", {"Host/", "Base/", "Net/", EVENTS}},

    // The engine, from the lowest layer to the highest
    {"Engine/Services/", {"Host/", "Base/", "Engine/Services/", TERRAIN_TYPES}},
    {"Engine/Image/", {"Host/", "Base/", "Engine/Image/"}},
    {"Engine/Graphics/", {"Host/", "Base/", "Engine/Services/", "Engine/Image/", "Engine/Graphics/"}},
    {"Engine/Dx", {"Host/", "Base/", "Engine/Graphics/", "Engine/Dx", "Engine/Controls/ImeInput.h"}},
    {"Engine/AgentView/AvDraw.", DRAWING},
    {EFFECTS, DRAWING},
    {"Engine/AgentView/PostProc", DRAWING},
    {"Engine/Text/", {"Host/", "Base/", "Engine/Text/"}},
    {"Engine/Frame/", {"Host/", "Base/", "Engine/Graphics/", "Engine/Text/", "Engine/Frame/"}},
    {MAP_QUERY, {"Base/", "Engine/Graphics/GrTypes.h", "Engine/Services/MapTypes.h", TERRAIN_TYPES}},
    {"Engine/Sound/", {"Host/", "Base/", "Engine/Sound/", MAP_QUERY}},
    {MODELS, {"Host/", "Base/", "Engine/Services/", "Engine/Graphics/", "Engine/Sound/", EFFECTS, MODELS}},
    {"Engine/Controls/", {"Host/", "Base/", "Engine/Graphics/", "Engine/Text/", "Engine/Frame/", MODELS,
                          "Engine/Controls/"}},
    {"Engine/Terrain/", {"Host/", "Base/", "Engine/Services/", "Engine/Image/", "Engine/Graphics/", MODELS,
                         "Engine/Terrain/", MAP_QUERY}},
    // Walkable areas are calculated from all layers of a map.
    {"Engine/Path/PathData.", {"Base/", "Engine/Path/", "Engine/Map/MapData.h"}},
    {"Engine/Path/", {"Host/", "Base/", "Engine/Services/", "Engine/Terrain/", "Engine/Path/", MAP_QUERY}},
    {"Engine/Env/", {"Host/", "Base/", "Engine/Services/", "Engine/Graphics/", "Engine/Sound/", MODELS,
                     "Engine/Terrain/", "Engine/Env/", POST_PROCESSING}},
    {"Engine/Map/", {"Host/", "Base/", "Engine/Services/", "Engine/Graphics/", "Engine/Sound/", MODELS,
                     "Engine/Terrain/", "Engine/Path/", "Engine/Env/", "Engine/Map/", POST_PROCESSING}},

    // Agents show what the client knows about them. Their positions don't depend on their appearance.
    {"Engine/Agent/", {"Host/", "Base/", "Net/", "Game/", "Item/", EVENTS, "Engine/Map/", "Engine/Agent/"}},
    {"Engine/AgentView/", ALL_BUT_WINDOWS},
    {"Engine/Model/Cps", ALL_BUT_WINDOWS},

    {"Game/", ALL_BUT_WINDOWS},
    {"Item/", ALL_BUT_WINDOWS},
    {"Ui/", {EVERYTHING}},
};

// Tables of messages may include the headers of the modules that handle the messages.
bool IsHandler(const std::string& file, const std::string& included) {
    static const std::regex messageTable("Net/Conn/[A-Za-z]+Msg\\.cpp"),
        handlerHeader("(Game/Client|Item|Engine/Agent)/[A-Za-z]+\\.h");
    return std::regex_match(file, messageTable) && std::regex_match(included, handlerHeader);
}

bool MayInclude(const std::string& file, const std::string& included) {
    const auto rule = std::ranges::find_if(
        INCLUDE_RULES, [&](const IncludeRule& candidate) { return file.starts_with(candidate.files); });
    if (rule == INCLUDE_RULES.end())
        return false;
    return IsHandler(file, included) ||
           std::ranges::any_of(rule->allowed, [&](const std::string& path) { return included.starts_with(path); });
}

}  // namespace

TEST(Includes, FollowTheRulesForEachFolder) {
    EXPECT_FALSE(MayInclude("Base/rtl/Str.cpp", "Ui/UiApi.h"));
    EXPECT_FALSE(MayInclude("Net/Conn/GcGame.cpp", "Game/Client/GdCli.h"));
    std::vector<std::string> violations;
    const u32 fileCount = ForEachSourceLine(SOURCE_FOLDER, [&](const std::string& file, const std::string& line) {
        constexpr std::string_view prefix = "#include \"";
        if (!line.starts_with(prefix))
            return;
        const std::string included = line.substr(prefix.size(), line.find('"', prefix.size()) - prefix.size());
        if (!MayInclude(file, included))
            violations.push_back(file + " includes " + included);
    });
    EXPECT_GT(fileCount, 1000u);
    EXPECT_THAT(violations, testing::IsEmpty());
}
