#include "Ui/UiPregameScene.h"

// The recorder draws no models of the world, so nothing lies behind the screens on a stage.

UiPregameScene::UiPregameScene(HFrame frame) : m_frame(frame) {}
UiPregameScene::~UiPregameScene() {}
void UiPregameScene::SetMode(Mode) {}
void UiPregameScene::Turn(f32, f32) {}
void UiPregameScene::Zoom(f32) {}
void UiPregameScene::Update(f32) {}
void UiPregameScene::Draw(f32) {}
void UiPregameScene::Frame() {}
