#pragma once
#include "Base/rtl/File.h"
#include "Engine/Sound/SndDecode.h"

struct SndScriptCode;

// A sound file that is in use or was used recently.
class CSndCacheImp {
public:
    // Missing files may still be downloaded. Failed files are loaded again when they are needed again.
    enum class State { Loading, Decoding, Ready, Streaming, Script, Failed, Missing };

    CSndCacheImp(const char16_t* name, u32 flags);

    void  Open();
    State Advance();                    // continues to load the file, without waiting
    State GetState() const { return m_state; }
    SndVoicePtr MakeVoice();            // null if it failed
    const std::u16string& Name() const { return m_name; }
    const SndFormat& Format() const { return m_format; }
    const SndData& Data() const { return m_data; }                              // only for the state Streaming
    const std::shared_ptr<const SndScriptCode>& Script() const { return m_script; }
    const std::shared_ptr<CSndLoudness>& Loudness() const { return m_loudness; }
    u32 Bytes() const { return m_bytes; }

    u32 lastUseMs = 0;

private:
    State Load();
    bool  MayDecode() const;

    const std::u16string                 m_name;
    const u32                            m_flags;       // of the first sound that used the file
    State                                m_state = State::Loading;
    HandlePtr<HFile>                     m_file;
    SndData                              m_data;
    SndDecodedPtr                        m_decode;
    SndVoicePtr                          m_buffer;
    SndFormat                            m_format;
    std::shared_ptr<const SndScriptCode> m_script;
    std::shared_ptr<CSndLoudness>        m_loudness;
    u32                                  m_bytes = 0;
};
using SndCachePtr = std::shared_ptr<CSndCacheImp>;

void SndCacheStart();
SndCachePtr SndCacheFind(const char16_t* name, u32 flags);      // adds the file if necessary
void SndCacheUpdate(u64 streamBytes);   // removes unused files if the cache and all streams exceed the budget
void SndCacheClear(bool keepScripts);
u64  SndCacheGetBudget(u32 physicalMb);

SndData SndReadFile(HFile file);        // the file must be ready
void SndReportFault(const std::u16string& name, const char* fault = "can't be played");    // logged once for each file
