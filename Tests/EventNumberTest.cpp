#include "Tests/SourceLines.h"

#include <gmock/gmock.h>

#include <map>
#include <regex>

// Whoever listens to one of two events with the same number would take the other's record for his own.
TEST(Events, HaveNumbersOfTheirOwn) {
    constexpr u32 notAnEvent = 0x10000000;          // but a flag
    constexpr u32 partiesAndEntries = 0x10000113;   // two that have no record, at which windows only look again
    const std::string beginning = "= 0x1000";
    const std::regex definition("(\\w+) = 0x(1000[0-9A-F]{4})\\b");
    std::map<u32, std::string> names;
    std::vector<std::string> clashes;
    ForEachSourceLine(SOURCE_FOLDER, [&](const std::string&, const std::string& line) {
        if (line.find(beginning) == line.npos)
            return;
        for (std::sregex_iterator found(line.begin(), line.end(), definition), end; found != end; ++found) {
            const std::string name = (*found)[1];
            const u32 number = u32(std::stoul((*found)[2], nullptr, 16));
            const auto [at, isNew] = names.try_emplace(number, name);
            if (!isNew && number != notAnEvent && number != partiesAndEntries)
                clashes.push_back(at->second + " and " + name);
        }
    });
    EXPECT_GT(names.size(), 300u);
    EXPECT_THAT(clashes, testing::IsEmpty()) << "0x" << std::hex << names.rbegin()->first + 1 << " is free";
}
