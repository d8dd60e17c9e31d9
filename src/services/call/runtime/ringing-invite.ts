import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { CallRuntimeHost } from '@/services/call/device-store/call-store-types';
import { DEFAULT_RING_TIMEOUT_MS } from '@/services/call/manager/call-manager-limits';
import { bindCallRefLinkAccount, linkCallRef } from '@/services/call/signals/call-ref-links';
import { decodeCallSignal, encodeCallSignal, messageTypeFor } from '@/services/relay/call-signal';

/** How the storage keys of the invites begin. The digits of the called user's DID follow. */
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
  /**
   * Whether this person may call the user. Missing for group meetings, whose invites are checked
   * earlier.
   */
  mayRing?(peer: Did): boolean;
  now(): number;
}

export type RingingInvite = ReturnType<typeof createRingingInvite>;

/**
 * Stores the invite of a ringing call or meeting. The relay doesn't deliver it again, so without
 * this copy the phone couldn't ring on after a restart of the app.
 */
export function createRingingInvite({ kind, owner, storage, mayRing, now }: RingingInvitePorts) {
  const key = `${KEYS[kind]}.${bodyOf(owner)}`;
  const inTurn = createQueue();
  /**
   * The stored invite, and until when it may ring. A second call doesn't ring, so its invite must
   * not replace this one.
   */
  let kept: { meetingId: string; until: number } | null = null;

  /** Reads a stored invite. Returns null if it can't be answered any more. */
  function read(text: string): { invite: CallSignalEvent; until: number } | null {
    const { payload, until, ...event } = JSON.parse(text);
    const messageType = messageTypeFor(kind, event.mediaType) ?? 0;
    const decoded = decodeCallSignal(messageType, hexToBytes(payload));
    return decoded && now() <= until
      ? { invite: { ...event, ...decoded, fromSelf: false }, until }
      : null;
  }

  return {
    /** Stores the signal if it is an invite that may ring. Other signals are ignored. */
    keep({ type, fromSelf, signal, ...event }: CallSignalEvent): void {
      const { meetingId, inviteWindow } = signal;
      if (type !== kind || fromSelf || !inviteWindow) return;
      if ((kept && now() <= kept.until) || mayRing?.(event.peerDid) === false) return;
      // The inviter chooses the deadline, and could make the phone ring at each start for years.
      const until = Math.min(Number(inviteWindow.deadlineMs), now() + DEFAULT_RING_TIMEOUT_MS);
      kept = { meetingId, until };
      const save = () => {
        const payload = bytesToHex(encodeCallSignal(signal));
        return storage.set(key, JSON.stringify({ ...event, payload, until }));
      };
      inTurn(save).catch(logFailure('[call] ringing invite not kept:'));
    },

    /**
     * Deletes the stored invite to this meeting, so that it doesn't ring again after a restart of
     * the app.
     */
    forget(meetingId: string): void {
      if (kept?.meetingId !== meetingId) return;
      kept = null;
      inTurn(() => storage.remove(key)).catch(logFailure('[call] ringing invite not removed:'));
    },

    /**
     * Returns the invite from an earlier run of the app, if it can still be answered. It stays
     * stored until `forget`, because the app may end again before the invite rings.
     */
    async restore(): Promise<CallSignalEvent | null> {
      const restored = await inTurn(async () => {
        const text = await storage.get(key);
        const stored = text ? read(text) : null;
        if (text && !stored) await storage.remove(key);
        return stored;
      });
      if (!restored) return null;
      const { invite, until } = restored;
      const { meetingId } = invite.signal;
      kept ??= { meetingId, until };
      // The earlier run's notification may still be shown. It is linked with its meeting again, so
      // that its buttons work.
      bindCallRefLinkAccount(owner);
      linkCallRef(invite.notificationRef ?? '', meetingId);
      return invite;
    },
  };
}
