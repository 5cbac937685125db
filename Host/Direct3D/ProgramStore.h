#pragma once
#include "Host/Direct3D/GlApi.h"

#include <string>
#include <unordered_map>
#include <vector>

// Stores compiled programs on disk, so that the game only has to compile them the first time it needs them.
class ProgramStore {
public:
    // Two different hashes of the program's type and text.
    struct Key {
        u64 a, b;
        bool operator==(const Key&) const = default;
    };
    static Key MakeKey(GLenum shaderType, const std::string& text);

    // Reads the programs of earlier runs. An OpenGL context must be current.
    void Open();
    bool Load(const Key& key, GLuint program);       // false: not stored, or the driver rejects it
    void Save(const Key& key, GLuint program);

private:
    struct Entry { u32 format; std::vector<u8> data; };
    struct KeyHash { size_t operator()(const Key& key) const { return key.a; } };

    bool ReadFile(const std::string& driver);        // false: the file is missing or belongs to another driver
    size_t ReadRecords(const std::vector<u8>& data, size_t start);
    void CreateFile(const std::string& driver);

    std::string m_path;                      // empty: nothing is stored
    std::unordered_map<Key, Entry, KeyHash> m_entries;
};
