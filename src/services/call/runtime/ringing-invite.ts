import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { CallRuntimeHost } from '@/services/call/device-store/call-store-types';
import { decodeCallSignal, encodeCallSignal, messageTypeFor } from '@/services/relay/call-signal';

type CallSignalEvent = Parameters<CallRuntimeHost['onSignal']>[0];

interface RingingInvitePorts {
  owner: Did;
  /**
   * Where the invite is stored. This must be encrypted storage, because the invite contains the
   * secret of the call.
   */
  storage: {
    get(key: string): Promise<string | null>;
    set(key: string, text: string): Promise<void>;
    remove(key: string): Promise<void>;
  };
  /** Whether this person may call the user. */
  mayRing(peer: Did): boolean;
  now(): number;
}

/**
 * Stores the invite of a ringing call until the call is over. The relay doesn't deliver the invite
 * again, so without this copy the phone couldn't ring on after a restart of the app.
 */
export function createRingingInvite({ owner, storage, mayRing, now }: RingingInvitePorts) {
  const key = `call.ringing.v1.${bodyOf(owner)}`;
  const inTurn = createQueue();
  /** The stored invite. A second call doesn't ring, so its invite must not replace this one. */
  let kept: { meetingId: string; deadlineMs: number } | null = null;

  return {
    /** Stores the signal if it is an invite that may ring. Other signals are ignored. */
    keep({ type, fromSelf, signal, ...event }: CallSignalEvent): void {
      const { meetingId, inviteWindow } = signal;
      if (type !== 'call.invite' || fromSelf || !inviteWindow) return;
      if ((kept && now() <= kept.deadlineMs) || !mayRing(event.peerDid)) return;
      kept = { meetingId, deadlineMs: Number(inviteWindow.deadlineMs) };
      const text = JSON.stringify({ ...event, payload: bytesToHex(encodeCallSignal(signal)) });
      inTurn(() => storage.set(key, text)).catch(logFailure('[call] ringing invite not kept:'));
    },

    /** Removes the invite after its call is over. */
    forget(meetingId: string): void {
      if (kept?.meetingId !== meetingId) return;
      kept = null;
      inTurn(() => storage.remove(key)).catch(logFailure('[call] ringing invite not removed:'));
    },

    /** Returns the invite from an earlier run of the app, if it can still be answered. */
    async take(): Promise<CallSignalEvent | null> {
      const text = await inTurn(() => storage.get(key));
      if (!text) return null;
      await inTurn(() => storage.remove(key));
      const { payload, ...event } = JSON.parse(text);
      const messageType = messageTypeFor('call.invite', event.mediaType) ?? 0;
      const decoded = decodeCallSignal(messageType, hexToBytes(payload));
      const deadlineMs = decoded?.signal.inviteWindow?.deadlineMs ?? 0n;
      return decoded && now() <= Number(deadlineMs)
        ? { ...event, ...decoded, fromSelf: false }
        : null;
    },
  };
}
