#pragma once
#include <cstddef>
#include <cstdint>

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using s8 = std::int8_t;
using s16 = std::int16_t;
using s32 = std::int32_t;
using s64 = std::int64_t;
using f32 = float;
using f64 = double;

// Called when an invariant is broken: writes the crash report and ends the process.
[[noreturn]] void EdAssertFailed(const char* message, const char* file, int line);

// Also active in release builds. Only for bugs in the program itself: invalid input from files, servers or the player
// must be checked and rejected instead.
#define ASSERT(condition) \
    ((condition) ? static_cast<void>(0) : EdAssertFailed(#condition, __FILE_NAME__, __LINE__))

#define FATAL(message) EdAssertFailed(message, __FILE_NAME__, __LINE__)
