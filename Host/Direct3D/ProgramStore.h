#pragma once
#include "Host/Direct3D/GlApi.h"

#include <string>
#include <unordered_map>
#include <vector>

// Built programs, kept on disk between runs, so that only the first start compiles.
class ProgramStore {
public:
    struct Key {
        u64 a, b;
        bool operator==(const Key&) const = default;
    };
    static Key KeyOf(GLenum stage, const std::string& text);

    void Open();                             // with a context current; reads what earlier runs left
    bool Load(const Key& key, GLuint program);
    void Save(const Key& key, GLuint program);

private:
    struct Entry { u32 format; std::vector<u8> data; };
    struct KeyHash { size_t operator()(const Key& key) const { return key.a; } };

    bool Read(const std::string& driver);
    void Begin(const std::string& driver);

    std::string m_path;                      // empty: nothing is kept
    std::unordered_map<Key, Entry, KeyHash> m_entries;
};
