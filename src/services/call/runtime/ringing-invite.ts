import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { CallRuntimeHost } from '@/services/call/device-store/call-store-types';
import { bindCallRefLinkAccount, linkCallRef } from '@/services/call/signals/call-ref-links';
import { decodeCallSignal, encodeCallSignal, messageTypeFor } from '@/services/relay/call-signal';

/** The storage keys of the invites. The owner is added to them. */
const KEYS = {
  'call.invite': 'call.ringing.v1',
  'call.group_invite': 'conference.ringing.v1',
} as const;

export type CallSignalEvent = Parameters<CallRuntimeHost['onSignal']>[0];

interface RingingInvitePorts {
  /** Whether invites to 1:1 calls are stored, or those to group meetings. */
  kind: keyof typeof KEYS;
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
  /** Whether this person may call the user. If missing, the caller has checked that before. */
  mayRing?(peer: Did): boolean;
  now(): number;
}

export type RingingInvite = ReturnType<typeof createRingingInvite>;

/**
 * Stores the invite of a ringing call or meeting until it no longer rings. The relay doesn't
 * deliver the invite again, so without this copy the phone couldn't ring on after a restart of the
 * app.
 */
export function createRingingInvite({ kind, owner, storage, mayRing, now }: RingingInvitePorts) {
  const key = `${KEYS[kind]}.${bodyOf(owner)}`;
  const inTurn = createQueue();
  /** The stored invite. A second call doesn't ring, so its invite must not replace this one. */
  let kept: { meetingId: string; deadlineMs: number } | null = null;

  return {
    /** Stores the signal if it is an invite that may ring. Other signals are ignored. */
    keep({ type, fromSelf, signal, ...event }: CallSignalEvent): void {
      const { meetingId, inviteWindow } = signal;
      if (type !== kind || fromSelf || !inviteWindow) return;
      if ((kept && now() <= kept.deadlineMs) || mayRing?.(event.peerDid) === false) return;
      kept = { meetingId, deadlineMs: Number(inviteWindow.deadlineMs) };
      const save = () => {
        const payload = bytesToHex(encodeCallSignal(signal));
        return storage.set(key, JSON.stringify({ ...event, payload }));
      };
      inTurn(save).catch(logFailure('[call] ringing invite not kept:'));
    },

    /** Removes the invite after its call is over. */
    forget(meetingId: string): void {
      if (kept?.meetingId !== meetingId) return;
      kept = null;
      inTurn(() => storage.remove(key)).catch(logFailure('[call] ringing invite not removed:'));
    },

    /** Returns the invite from an earlier run of the app, if it can still be answered. */
    async take(): Promise<CallSignalEvent | null> {
      const text = await inTurn(async () => {
        const stored = await storage.get(key);
        if (stored) await storage.remove(key);
        return stored;
      });
      if (!text) return null;
      const { payload, ...event } = JSON.parse(text);
      const decoded = decodeCallSignal(
        messageTypeFor(kind, event.mediaType) ?? 0,
        hexToBytes(payload),
      );
      const deadlineMs = decoded?.signal.inviteWindow?.deadlineMs ?? 0n;
      if (!decoded || now() > Number(deadlineMs)) return null;
      // The earlier run's notification may still be shown. It is linked with its meeting again, so
      // that its buttons work.
      bindCallRefLinkAccount(owner);
      linkCallRef(event.notificationRef ?? '', decoded.signal.meetingId);
      return { ...event, ...decoded, fromSelf: false };
    },
  };
}
