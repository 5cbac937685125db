#include "Engine/Model/MdlInstance.h"

#include <algorithm>

// What a model is heard with: sounds at moments of its sequences, and others that go on for as long as it is there.
// They come from places in the model's space and move along with it.

Vec3 CModel::ModelToWorld(const Vec3& place) const {
    f32 rows[3][4];
    ModelBuildMatrix(position, forward, up, 1, rows);
    const auto coordinate = [&](const f32 (&row)[4]) {
        return row[0] * place.x + row[1] * place.y + row[2] * place.z + row[3];
    };
    return {coordinate(rows[0]), coordinate(rows[1]), coordinate(rows[2])};
}

void CModel::StartSound(const MdlSoundEvent& event, bool isLooping) {
    const u32 kind = isLooping ? u32(SND_LOOP) : flags & MODEL_PRIVATE_SOUNDS ? u32(SND_CLASS2) : 0;
    const std::u16string name = MdlResolveName(definition->name, definition->file->soundNames[event.sound].c_str());
    HandlePtr<HSound> handle(SndPlayAt(name.c_str(), SND_EFFECT | SND_MOVES | kind, ModelToWorld(event.position),
                                       f32(event.range)));
    for (const SoundVariable& variable : soundVariables)
        SndSetScriptVariable(handle.get(), variable.key, u32(variable.value));
    sounds.push_back({std::move(handle), event.position, isLooping});
}

// From one moment to the last before another, both behind the sequence's start.
void CModel::StartSounds(const MdlSequence& sequence, MdlTicks from, MdlTicks to) {
    const MdlDefinitionFile& file = *definition->file;
    if (flags & MODEL_SILENT || file.soundEvents.empty())
        return;
    const auto momentOf = [](const MdlSoundEvent& e) { return std::tuple(e.sequence, e.variant, MdlTicks(e.time)); };
    const std::tuple first(sequence.id, sequence.variant, from), end(sequence.id, sequence.variant, to);
    auto event = std::ranges::lower_bound(file.soundEvents, first, {}, momentOf);
    for (; event != file.soundEvents.end() && momentOf(*event) < end; ++event)
        StartSound(*event, false);
}

// A model that is put together anew goes on with those that it has.
void CModel::StartLoopingSounds() {
    const MdlDefinitionFile& file = *definition->file;
    if (flags & MODEL_SILENT || std::ranges::any_of(sounds, &PlayingSound::isLooping))
        return;
    for (const MdlSoundEvent& event : file.soundEvents)
        if (event.sequence == MDL_MODEL_LIFETIME)
            StartSound(event, true);
}

void CModel::MoveSounds() {
    std::erase_if(sounds, [&](const PlayingSound& sound) {
        SndSetPosition(sound.handle.get(), ModelToWorld(sound.position));
        return !SndIsPlaying(sound.handle.get());
    });
}

void ModelSetSoundVariable(HModel handle, u32 key, s32 value) {
    CModel* model = MdlGet(handle);
    auto& variables = model->soundVariables;
    const auto at = std::ranges::lower_bound(variables, key, {}, &CModel::SoundVariable::key);
    if (at == variables.end() || at->key != key)
        variables.insert(at, {key, value});
    else if (std::exchange(at->value, value) == value)
        return;
    for (const CModel::PlayingSound& sound : model->sounds)
        SndSetScriptVariable(sound.handle.get(), key, u32(value));
}
