#include "Tests/SourceLines.h"

#include <gmock/gmock.h>

#include <map>
#include <regex>

// If two events had the same number, a window that handles one of them would misread the data of the other.
TEST(Events, HaveUniqueNumbers) {
    constexpr u32 notAnEvent = 0x10000000;          // a flag with the same prefix
    constexpr u32 sharedNumber = 0x10000113;        // two events without data, for which windows only refresh
    const std::string prefix = "= 0x1000";
    const std::regex definition("(\\w+) = 0x(1000[0-9A-F]{4})\\b");
    std::map<u32, std::string> names;
    std::vector<std::string> clashes;
    ForEachSourceLine(SOURCE_FOLDER, [&](const std::string&, const std::string& line) {
        if (line.find(prefix) == line.npos)
            return;
        for (std::sregex_iterator match(line.begin(), line.end(), definition), end; match != end; ++match) {
            const std::string name = (*match)[1];
            const u32 number = u32(std::stoul((*match)[2], nullptr, 16));
            const auto [entry, isNew] = names.try_emplace(number, name);
            if (!isNew && number != notAnEvent && number != sharedNumber)
                clashes.push_back(entry->second + " and " + name);
        }
    });
    EXPECT_GT(names.size(), 300u);
    EXPECT_THAT(clashes, testing::IsEmpty()) << "0x" << std::hex << names.rbegin()->first + 1 << " is free";
}
