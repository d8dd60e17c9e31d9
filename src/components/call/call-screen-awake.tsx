import { useEffect } from 'react';
import { guardEar } from '@/platform/calls/ear-guard';
import { keepAwake } from '@/platform/keep-awake';
import { useCallState, useDeviceState } from '@/services/call/device-store/call-store';
import { useConferenceAudioRoute } from '@/services/conference/audio-route';
import { useConference } from '@/services/conference/conference-store';
import { isHeldToEar, isMeetingHeldToEar, shouldKeepCallScreenAwake } from './keep-awake-rule';

/**
 * Keeps the screen on during calls and meetings, even while the app lock covers them. While the
 * phone is held to the ear the screen is dark, otherwise a cheek could press "挂断" or "离开".
 */
export function CallScreenAwake() {
  const call = useCallState();
  const meeting = useConference();
  const isNeeded = shouldKeepCallScreenAwake(call, meeting);
  const isInCallAtEar = isHeldToEar(call, useDeviceState());
  const isAtEar = isMeetingHeldToEar(meeting, useConferenceAudioRoute()) || isInCallAtEar;
  useEffect(() => (isNeeded ? keepAwake('call') : undefined), [isNeeded]);
  useEffect(() => (isAtEar ? guardEar() : undefined), [isAtEar]);
  return null;
}
