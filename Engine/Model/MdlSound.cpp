#include "Engine/Model/MdlInstance.h"

#include <algorithm>

// Plays the sounds of models. Some belong to a time in a sequence, and others play as long as the model exists. Each
// has a position in the model's space, and moves with the model.

Vec3 CModel::ModelToWorld(const Vec3& point) const {
    f32 rows[3][4];
    ModelBuildMatrix(position, forward, up, 1, rows);
    const auto transform = [&](const f32 (&row)[4]) {
        return row[0] * point.x + row[1] * point.y + row[2] * point.z + row[3];
    };
    return {transform(rows[0]), transform(rows[1]), transform(rows[2])};
}

void CModel::StartSound(const MdlSoundEvent& event, bool isLooping) {
    u32 soundFlags = SND_EFFECT | SND_MOVES;
    if (isLooping)
        soundFlags |= SND_LOOP;
    else if (flags & MODEL_PRIVATE_SOUNDS)
        soundFlags |= SND_HAS_PRIORITY;           // so that players hear their own effects among many others
    const std::u16string name = MdlResolveName(definition->name, definition->file->soundNames[event.sound].c_str());
    HandlePtr<HSound> handle(
        SndPlayAt(name.c_str(), soundFlags, ModelToWorld(event.position), f32(event.range)));
    for (const SoundVariable& variable : soundVariables)
        SndSetScriptVariable(handle.get(), variable.key, u32(variable.value));
    sounds.push_back({std::move(handle), event.position, isLooping});
}

// Starts the sounds between two times, in ticks after the start of the sequence. `to` itself is not included.
void CModel::StartSounds(const MdlSequence& sequence, MdlTicks from, MdlTicks to) {
    const std::vector<MdlSoundEvent>& events = definition->file->soundEvents;
    if (flags & MODEL_SILENT || events.empty())
        return;
    const auto getKey = [](const MdlSoundEvent& e) { return std::tuple(e.sequence, e.variant, MdlTicks(e.time)); };
    const std::tuple first(sequence.id, sequence.variant, from), end(sequence.id, sequence.variant, to);
    for (auto event = std::ranges::lower_bound(events, first, {}, getKey); event != events.end(); ++event) {
        if (getKey(*event) >= end)
            break;
        StartSound(*event, false);
    }
}

// Starts the sounds that play as long as the model exists. If the model has only been assembled again, they are still
// playing, and don't start a second time.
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
    const auto variable = std::ranges::lower_bound(variables, key, {}, &CModel::SoundVariable::key);
    const bool isNew = variable == variables.end() || variable->key != key;
    if (!isNew && variable->value == value)
        return;
    if (isNew)
        variables.insert(variable, {key, value});
    else
        variable->value = value;
    for (const CModel::PlayingSound& sound : model->sounds)
        SndSetScriptVariable(sound.handle.get(), key, u32(value));
}
