#pragma once
#include "Net/Msg/MsgTable.h"

// Handlers for the game server's messages about agents. Most of them change both copies of an agent. A new path changes
// only the server copy, which the client copy then follows, unless the player controls the agent.

void AgOnTick(u32 elapsedMs);
void AgOnSetTime(u32 time);
void AgOnCreate(u32 agent, u32 kindValue, u32 kind, u32 flags, MapPoint position, Vec2 facing, u32 facingMode,
                f32 baseSpeed, f32 speedFactor, f32 radius, u32 group, f32 groupRadius, u32 walkEnd, u32,
                u32 baseTime, u32 detourCount, Vec2 velocity, MapPoint finalDestination, u32 followedAgent,
                MapPoint destination);
void AgOnRemove(u32 agent);
void AgOnEvent(u32 agent, u32 value);
void AgOnCheck(u32 agent, u32 serverChecksum);
void AgOnKindValue(u32 agent, u32 kindValue);
void AgOnFacing(u32 agent, Vec2 direction, u32 facingMode);
void AgOnFlags(u32 agent, u32 flags);
void AgOnBaseSpeed(u32 agent, f32 speed);
void AgOnStop(u32 agent);
void AgOnWalk(u32 agent, MapPoint destination, u32 plane);
void AgOnFollow(u32 agent, MapPoint destination, u32 plane, u32 followedAgent);
void AgOnSpeedFactor(u32 agent, f32 factor, u32 facingMode);
void AgOnPosition(u32 agent, MapPoint position);
void AgOnStopTurn(u32 agent);
void AgOnTurn(u32 agent, f32 angle, f32 rate);
void AgOnGroup(u32 agent, u32 group);
