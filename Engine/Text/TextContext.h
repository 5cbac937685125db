#pragma once
#include "Engine/Text/TextFile.h"

#include <list>
#include <memory>

// The text state of an event context.

struct TextRequest {
    TextDecodeProc callback;
    void*          parameter;
    u32            language;
    u32            gender;
    std::u16string encoded;
};

struct TextContext {
    using Buffer = std::unique_ptr<TArray<char16_t>>;
    std::vector<Buffer> usedBuffers;        // results that are valid until the end of this frame
    std::vector<Buffer> freeBuffers;

    u32        language = TextEnglish;
    u32        gender = 0;
    u32        stringCount = 0;
    const u32* securityBitmap = nullptr;

    TextFiles files;
    std::list<TextRequest> waiting;         // for string files that aren't loaded yet
    std::list<TextRequest> ready;           // to try again, since a file has been loaded
    // Temporary buffers, kept to avoid allocations
    TArray<char16_t> resolved;
    TArray<char16_t> unpacked;
    TArray<char16_t> display;

    static TextContext& Get();
};

// Returns the string itself if it is valid. Otherwise, logs it and returns string 0.
const char16_t* TextCheckEncoded(const char16_t* encoded);
