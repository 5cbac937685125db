#include "Tests/SourceLines.h"

#include <gmock/gmock.h>

#include <regex>

namespace {

// Who may include what. A row is for the files whose path begins with its first column and with that of no earlier row.
struct Room { std::string files; std::vector<std::string> mayInclude; };
const std::string EVENTS = "Engine/Frame/Evt", EVERYTHING = "";
const std::vector<std::string> SHOWS_STATE = {"Host/", "Base/", "Engine/", "Net/", "Game/", "Item/"};
// The layers of a map and the sounds on it ask the whole map through the first one, which knows none of them.
const std::string MAP_QUESTIONS = "Engine/Map/MapQuery.h", GROUND_SIZES = "Engine/Terrain/TrnTypes.h";
const std::string MODELS = "Engine/Model/M";                    // without the figures
const std::string EFFECTS = "Engine/AgentView/Gr", POST_PROCESSING = "Engine/AgentView/PostProc.h";
const std::vector<std::string> DRAWS = {"Host/", "Base/", "Engine/Graphics/", "Engine/AgentView/AvDraw.h", EFFECTS,
                                        "Engine/AgentView/PostProc"};
const std::vector<Room> ROOMS = {
    {"Host/", {"Host/", "Base/rtl/Types.h"}},

    // What starts the program, and brings it up to date.
    {"Base/Patcher/", {EVERYTHING}},
    {"Base/Platform/Main", {EVERYTHING}},
    {"Base/Platform/Pr.", {EVERYTHING}},
    {"Base/Platform/PrDef.", {EVERYTHING}},
    {"Base/Platform/PrRecord.", {EVERYTHING}},
    {"Base/Platform/PrState.", {EVERYTHING}},
    {"Base/", {"Host/", "Base/", EVENTS}},

    {"Net/", {"Host/", "Base/", "Net/", EVENTS}},

    // The engine, from the bottom up
    {"Engine/Services/", {"Host/", "Base/", "Engine/Services/", GROUND_SIZES}},
    {"Engine/Image/", {"Host/", "Base/", "Engine/Image/"}},
    {"Engine/Graphics/", {"Host/", "Base/", "Engine/Services/", "Engine/Image/", "Engine/Graphics/"}},
    {"Engine/Dx", {"Host/", "Base/", "Engine/Graphics/", "Engine/Dx", "Engine/Controls/ImeInput.h"}},
    {"Engine/AgentView/AvDraw.", DRAWS},
    {EFFECTS, DRAWS},
    {"Engine/AgentView/PostProc", DRAWS},
    {"Engine/Text/", {"Host/", "Base/", "Engine/Text/"}},
    {"Engine/Frame/", {"Host/", "Base/", "Engine/Graphics/", "Engine/Text/", "Engine/Frame/"}},
    {MAP_QUESTIONS, {"Base/", "Engine/Graphics/GrTypes.h", "Engine/Services/MapTypes.h", GROUND_SIZES}},
    {"Engine/Sound/", {"Host/", "Base/", "Engine/Sound/", MAP_QUESTIONS}},
    {MODELS, {"Host/", "Base/", "Engine/Services/", "Engine/Graphics/", "Engine/Sound/", EFFECTS, MODELS}},
    {"Engine/Controls/", {"Host/", "Base/", "Engine/Graphics/", "Engine/Text/", "Engine/Frame/", MODELS,
                          "Engine/Controls/"}},
    {"Engine/Terrain/", {"Host/", "Base/", "Engine/Services/", "Engine/Image/", "Engine/Graphics/", MODELS,
                         "Engine/Terrain/", MAP_QUESTIONS}},
    // Where one can walk is worked out from all layers of a map.
    {"Engine/Path/PathData.", {"Base/", "Engine/Path/", "Engine/Map/MapData.h"}},
    {"Engine/Path/", {"Host/", "Base/", "Engine/Services/", "Engine/Terrain/", "Engine/Path/", MAP_QUESTIONS}},
    {"Engine/Env/", {"Host/", "Base/", "Engine/Services/", "Engine/Graphics/", "Engine/Sound/", MODELS,
                     "Engine/Terrain/", "Engine/Env/", POST_PROCESSING}},
    {"Engine/Map/", {"Host/", "Base/", "Engine/Services/", "Engine/Graphics/", "Engine/Sound/", MODELS,
                     "Engine/Terrain/", "Engine/Path/", "Engine/Env/", "Engine/Map/", POST_PROCESSING}},

    // Figures show what the client knows of them. Where they are doesn't depend on how they look.
    {"Engine/Agent/", {"Host/", "Base/", "Net/", "Game/", "Item/", EVENTS, "Engine/Map/", "Engine/Agent/"}},
    {"Engine/AgentView/", SHOWS_STATE},
    {"Engine/Model/Cps", SHOWS_STATE},

    {"Game/", SHOWS_STATE},
    {"Item/", SHOWS_STATE},
    {"Ui/", {EVERYTHING}},
};

// A table of messages names what handles them.
bool IsHandler(const std::string& file, const std::string& included) {
    static const std::regex table("Net/Conn/[A-Za-z]+Msg\\.cpp"),
        handlers("(Game/Client|Item|Engine/Agent)/[A-Za-z]+\\.h");
    return std::regex_match(file, table) && std::regex_match(included, handlers);
}

bool MayInclude(const std::string& file, const std::string& included) {
    const auto room = std::ranges::find_if(ROOMS, [&](const Room& r) { return file.starts_with(r.files); });
    return room != ROOMS.end() &&
           (std::ranges::any_of(room->mayInclude, [&](auto& start) { return included.starts_with(start); }) ||
            IsHandler(file, included));
}

}  // namespace

TEST(Includes, NoRoomReachesWhereItHasNoBusiness) {
    EXPECT_FALSE(MayInclude("Base/rtl/Str.cpp", "Ui/UiApi.h"));
    EXPECT_FALSE(MayInclude("Net/Conn/GcGame.cpp", "Game/Client/GdCli.h"));
    std::vector<std::string> culprits;
    const u32 files = ForEachSourceLine(SOURCE_FOLDER, [&](const std::string& file, const std::string& line) {
        constexpr std::string_view start = "#include \"";
        if (!line.starts_with(start))
            return;
        const std::string included = line.substr(start.size(), line.find('"', start.size()) - start.size());
        if (!MayInclude(file, included))
            culprits.push_back(file + " includes " + included);
    });
    EXPECT_GT(files, 1000u);
    EXPECT_THAT(culprits, testing::IsEmpty());
}
