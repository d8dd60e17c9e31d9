import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { sameCallRef } from '@/services/call/signals/call-ref-links';
import { callKitAudioGate } from './call-audio-gate';
import type { CallStoreState } from './call-store-state';
import type { CallStorePorts, RingPrefs } from './call-store-types';

/** How long a call doesn't ring after the user has pressed "reject" on its notification. */
const REJECT_INTENT_MS = 60_000;

const ALL_OF_IT: RingPrefs = { rings: true, sound: true, vibrate: true };

interface RingerPorts extends Pick<CallStorePorts, 'foreground' | 'hints' | 'ringPrefs'> {
  state: Pick<CallStoreState, 'get'>;
}

export type CallRinger = ReturnType<typeof createCallRinger>;

/** Plays the ringtone on the callee's phone and the ringback tone on the caller's. */
export function createCallRinger({ state, foreground, hints, ringPrefs }: RingerPorts) {
  /**
   * Identifies the current ringing. If it stops while the user's sound settings are still being
   * loaded, the phone doesn't start to ring.
   */
  let ringing: object | null = null;

  /**
   * Whether the user has just rejected this call on its notification. `ref` is the reference of a
   * push or a meeting id.
   */
  function isRejected(ref: string): boolean {
    const press = ref ? hints.peekMatchingAction(ref, sameCallRef) : null;
    return press?.kind === 'reject' && serverTimeNow() - press.at < REJECT_INTENT_MS;
  }

  async function ring(): Promise<void> {
    const current = {};
    ringing = current;
    const { rings, sound, vibrate } = await ringPrefs().catch((error) => {
      logFailure('[call] 读取通知偏好失败,照常响铃:')(error);
      return ALL_OF_IT;
    });
    if (ringing !== current) return;
    if (rings) return foreground.ring(sound, vibrate);
    console.log('[call] 「通话」通知已关 —— 不响铃,但来电照常进行(界面/记录不受影响)');
  }

  return {
    ring,

    async ringFor(ref: string): Promise<void> {
      if (!isRejected(ref)) await ring();
    },

    async stop(): Promise<void> {
      ringing = null;
      await foreground.stopRing();
    },

    async ringBack(meetingId: string, speaker: boolean): Promise<void> {
      await callKitAudioGate()?.outgoingReady(meetingId);
      const { call } = state.get();
      if (call.phase === 'calling' && call.meetingId === meetingId) {
        await foreground.ringback(speaker, meetingId);
      }
    },
  };
}
