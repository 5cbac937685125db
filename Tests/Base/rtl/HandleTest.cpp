/*
 * Tests handles as counted references to an object, which is destroyed when the last of them
 * closes. TestObject counts destructions in a variable of the test, which therefore must outlive
 * the objects. A handle is created with an access key, and HandleGet must be given the same one,
 * unless the key was 0.
 */
#include "Base/rtl/Handle.h"

#include <gtest/gtest.h>

namespace {

struct TestObject : CRefObject {
    explicit TestObject(int& destroyedCount) : destroyedCount(destroyedCount) {}
    ~TestObject() override { ++destroyedCount; }
    int& destroyedCount;
};
// The first letter goes into the highest byte: "thng" is 0x74686e67, as the message in the death
// test shows.
constexpr u32 KEY = HandleKey("thng");
using HTestObject = THandle<TestObject>*;

}

TEST(Handle, ClosingLastHandleDestroysObject) {
    int destroyedCount = 0;
    TestObject* object = new TestObject(destroyedCount);
    HTestObject first = HandleCreate(object, "HTestObject", KEY);
    HTestObject second = HandleDuplicate(first);
    EXPECT_NE(first, second);
    EXPECT_EQ(object->RefCount(), 2);
    HandleClose(first);
    EXPECT_EQ(destroyedCount, 0);
    EXPECT_EQ(HandleGet(second, KEY), object);
    // The HandlePtr owns the handle it is given, so reset closes it. This was the last reference.
    HandlePtr<HTestObject>{second}.reset();
    EXPECT_EQ(destroyedCount, 1);
    // A null handle gives a null object instead of a fatal error.
    EXPECT_EQ(HandleGet(HTestObject(nullptr), KEY), nullptr);
    HandleCloseSafe(nullptr);

    HTestObject anyKeyHandle = HandleCreate(new TestObject(destroyedCount), "HTestObject", 0);
    EXPECT_NE(HandleGet(anyKeyHandle, HandleKey("abcd")), nullptr);
    HandleClose(anyKeyHandle);
}

TEST(Handle, DelaysReuseOfClosedHandles) {
    int destroyedCount = 0;
    std::vector<HTestObject> handles;
    for (int i = 0; i < 300; ++i)
        handles.push_back(HandleCreate(new TestObject(destroyedCount), "HTestObject", KEY));
    HTestObject closed = handles.back();
    handles.pop_back();
    HandleClose(closed);
    // The closed handle is free all this time, yet none of 200 new ones may get its value. An old
    // copy of it thus doesn't soon refer to another object.
    for (int i = 0; i < 200; ++i) {
        handles.push_back(HandleCreate(new TestObject(destroyedCount), "HTestObject", KEY));
        ASSERT_NE(handles.back(), closed);
    }
    for (HTestObject handle : handles)
        HandleClose(handle);
    // 300 + 200 objects, with the one closed early.
    EXPECT_EQ(destroyedCount, 500);
}

TEST(HandleDeathTest, WrongKeysAndClosedHandlesAreFatal) {
    int destroyedCount = 0;
    HTestObject handle = HandleCreate(new TestObject(destroyedCount), "HTestObject", KEY);
    HTestObject closedHandle = HandleCreate(new TestObject(destroyedCount), "HTestObject", KEY);
    // The parentheses are escaped because the expected message is a regular expression.
    EXPECT_EXIT(HandleGet(handle, HandleKey("grtx")), testing::ExitedWithCode(1),
                "accessKey \\(0x67727478\\) != rec->accessKey \\(0x74686e67\\),  recObject");
    HandleClose(closedHandle);
    EXPECT_EXIT(HandleGet(closedHandle, KEY), testing::ExitedWithCode(1), "Handle.cpp");
    EXPECT_EXIT(HandleClose(closedHandle), testing::ExitedWithCode(1), "Handle.cpp");
    HandleClose(handle);
}
