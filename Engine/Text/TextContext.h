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
    std::u16string coded;
};

struct TextContext {
    using Buffer = std::unique_ptr<TArray<char16_t>>;
    std::vector<Buffer> usedBuffers;        // contain the results of this frame
    std::vector<Buffer> freeBuffers;

    u32        language = TextEnglish;
    u32        gender = 0;
    u32        stringCount = 0;
    const u32* securityBitmap = nullptr;

    TextFiles files;
    std::list<TextRequest> waiting;         // requests that wait for string files
    std::list<TextRequest> ready;           // to be tried again
    TArray<char16_t> resolved;              // temporary, like the next two
    TArray<char16_t> unpacked;
    TArray<char16_t> display;

    static TextContext& Get();
};

// Returns the string itself if it is valid, else text 0.
const char16_t* TextCheckCoded(const char16_t* coded);
