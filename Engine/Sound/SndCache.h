#pragma once
#include "Base/rtl/File.h"
#include "Engine/Sound/SndDecode.h"

struct SndScriptCode;

// A sound file that is being used or was used lately.
class CSndCacheImp {
public:
    enum class State { Loading, Decoding, Ready, Streaming, Script, Gone, Missing };    // the last may still come

    CSndCacheImp(const char16_t* name, u32 flags);

    void  Open();
    State Advance();                    // never waits
    State GetState() const { return m_state; }
    SndVoicePtr MakeVoice();            // null: the file is gone
    const std::u16string& Name() const { return m_name; }
    const SndFormat& Format() const { return m_format; }
    const SndData& Data() const { return m_data; }                              // while streaming
    const std::shared_ptr<const SndScriptCode>& Script() const { return m_script; }
    const std::shared_ptr<CSndLoudness>& Loudness() const { return m_loudness; }
    u32 Bytes() const { return m_bytes; }

    u32 idleSince = 0;                  // the frame's time when somebody last used it

private:
    State Load();
    bool  MayDecode() const;

    const std::u16string                 m_name;
    const u32                            m_flags;       // of the sound that came first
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
SndCachePtr SndCacheFind(const char16_t* name, u32 flags);
void SndCacheUpdate(u64 streamBytes);   // lets go of what nobody uses, once there is too much
void SndCacheClear(bool keepScripts);
u64  SndCacheGetBudget(u32 physicalMb);

SndData SndReadFile(HFile file);        // once it is ready
void SndReportFault(const std::u16string& name, const char* fault = "holds no sound");     // once for each file
