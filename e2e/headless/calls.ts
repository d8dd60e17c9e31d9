import type { Did } from '@/lib/did';
import { pause } from '@/lib/wait';
import { microphone } from '@/platform/calls/silent-room/silent-track';
import {
  callActions,
  currentCallState,
  currentDeviceState,
} from '@/services/call/device-store/call-store';
import type { CallMediaType } from '@/services/call/manager/call-manager-types';
import { liveKitClient } from '@/services/call-media/media-client';
import { talk } from './chats.ts';

// These commands do what the call screens do.

export const call = (peer: Did, mediaType: CallMediaType = 'audio'): void =>
  callActions.start(peer, mediaType);

export const ownCall = currentCallState;
export const callDevices = currentDeviceState;

const meetingId = () => currentCallState().meetingId;

export const answer = (): void => callActions.accept(meetingId());
export const decline = (): Promise<void> => callActions.reject(meetingId());
export const hangUp = (): Promise<void> => callActions.hangup(meetingId());

/** From now on, each start of the microphone fails after `afterMs`. */
export function breakMicrophone(afterMs: number): void {
  microphone.start = async () => {
    await pause(afterMs);
    throw new Error('The microphone is used by another program');
  };
}

/** Whether the phone is in a media room, where others could hear it. */
export const isInRoom = (): boolean => liveKitClient.raw !== null;

/** The records of calls in the conversation with the peer. */
export const callRecords = (peer: Did) =>
  talk(peer).flatMap(({ call, fromMe }) => (call ? [{ ...call, fromMe }] : []));
