#pragma once
#include "Net/Msg/MsgTable.h"

// What the game server says about the agents. It tells both sets, but of ways only its own: the player's view follows
// those by itself, and an agent that the player has ordered about keeps to its orders.

void AgOnTick(u32 elapsedMs);
void AgOnSetTime(u32 time);
void AgOnCreate(u32 agent, u32 kindWord, u32 kind, u32 flags, MapPoint position, Vec2 facing, u32 facingMode,
                f32 baseSpeed, f32 speedFactor, f32 radius, u32 group, f32 groupRadius, u32 walkEnd, u32,
                u32 baseTime, u32 detours, Vec2 velocity, MapPoint finalDestination, u32 followed,
                MapPoint destination);
void AgOnRemove(u32 agent);
void AgOnEvent(u32 agent, u32 value);
void AgOnCheck(u32 agent, u32 checkWord);
void AgOnKindWord(u32 agent, u32 kindWord);
void AgOnFacing(u32 agent, Vec2 direction, u32 facingMode);
void AgOnFlags(u32 agent, u32 flags);
void AgOnBaseSpeed(u32 agent, f32 speed);
void AgOnStop(u32 agent);
void AgOnWalk(u32 agent, MapPoint destination, u32 plane);
void AgOnFollow(u32 agent, MapPoint destination, u32 plane, u32 followed);
void AgOnSpeedFactor(u32 agent, f32 factor, u32 facingMode);
void AgOnPosition(u32 agent, MapPoint position);
void AgOnStopTurn(u32 agent);
void AgOnTurn(u32 agent, f32 angle, f32 rate);
void AgOnGroup(u32 agent, u32 group);
