#include "Base/rtl/Handle.h"

#include <gtest/gtest.h>

namespace {

struct Thing : CRefObject {
    explicit Thing(int& ended) : ended(ended) {}
    ~Thing() override { ++ended; }
    int& ended;
};
constexpr u32 KEY = HandleKey("thng");
using HThing = THandle<Thing>*;

}

TEST(Handle, TheLastHandleEndsTheObject) {
    int ended = 0;
    Thing* thing = new Thing(ended);
    HThing first = HandleCreate(thing, "HThing", KEY);
    HThing second = HandleDuplicate(first);
    EXPECT_NE(first, second);
    EXPECT_EQ(thing->RefCount(), 2);
    HandleClose(first);
    EXPECT_EQ(ended, 0);
    EXPECT_EQ(HandleGet(second, KEY), thing);
    HandlePtr<HThing>{second}.reset();
    EXPECT_EQ(ended, 1);
    EXPECT_EQ(HandleGet(HThing(nullptr), KEY), nullptr);
    HandleCloseSafe(nullptr);

    HThing open = HandleCreate(new Thing(ended), "HThing", 0);
    EXPECT_NE(HandleGet(open, HandleKey("abcd")), nullptr);
    HandleClose(open);
}

TEST(Handle, AClosedRecordRestsBeforeItIsUsedAgain) {
    int ended = 0;
    std::vector<HThing> handles;
    for (int i = 0; i < 300; ++i)
        handles.push_back(HandleCreate(new Thing(ended), "HThing", KEY));
    HThing closed = handles.back();
    handles.pop_back();
    HandleClose(closed);
    for (int i = 0; i < 200; ++i) {
        handles.push_back(HandleCreate(new Thing(ended), "HThing", KEY));
        ASSERT_NE(handles.back(), closed);
    }
    for (HThing handle : handles)
        HandleClose(handle);
    EXPECT_EQ(ended, 500);
}

TEST(HandleDeathTest, TheWrongKeyAndAClosedHandleEndTheProgram) {
    int ended = 0;
    HThing thing = HandleCreate(new Thing(ended), "HThing", KEY);
    HThing other = HandleCreate(new Thing(ended), "HThing", KEY);
    EXPECT_EXIT(HandleGet(thing, HandleKey("grtx")), testing::ExitedWithCode(1),
                "accessKey \\(0x67727478\\) != rec->accessKey \\(0x74686e67\\),  recObject");
    HandleClose(other);
    EXPECT_EXIT(HandleGet(other, KEY), testing::ExitedWithCode(1), "Handle.cpp");
    EXPECT_EXIT(HandleClose(other), testing::ExitedWithCode(1), "Handle.cpp");
    HandleClose(thing);
}
