import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import type { CallPhase } from '@/services/call/manager/call-manager-types';

/** How long the other side may be missing in the room before it counts as gone. */
export const PEER_GONE_GRACE_MS = 3000;

export interface ObservedCall {
  phase: CallPhase;
  meetingId: string;
  peerDid: Did;
}

interface PeerPresencePorts {
  onPeerGone(meetingId: string): void;
}

export type PeerPresenceWatch = ReturnType<typeof createPeerPresenceWatch>;

/** Whether the call was connected and hasn't ended. It may be interrupted at the moment. */
export const isLiveCall = (call: ObservedCall | null): call is ObservedCall =>
  call?.phase === 'connected' || call?.phase === 'rekeying';

/**
 * Reports when the other side of a call has left the room. Nothing is reported while this device's
 * own connection is down, so that its own fault isn't mistaken for the other side's leaving.
 */
export function createPeerPresenceWatch({ onPeerGone }: PeerPresencePorts) {
  let call: ObservedCall | null = null;
  let isInRoom = false;
  let hasJoined = false;
  let conn = 'idle';
  /** Runs while the other side is missing. */
  let timer: ReturnType<typeof setTimeout> | undefined;

  function forgetPeer(): void {
    isInRoom = false;
    hasJoined = false;
  }

  function evaluate(): void {
    if (!isLiveCall(call) || isInRoom || !hasJoined || conn !== 'connected') {
      clearTimeout(timer);
      timer = undefined;
    } else timer ??= countDown(call.meetingId);
  }

  function countDown(meetingId: string): typeof timer {
    const goneSince = serverTimeNow();
    console.log('[peer-presence] 对端已离开 SFU 房间,开始计时');
    return setTimeout(() => {
      timer = undefined;
      const goneForMs = serverTimeNow() - goneSince;
      console.warn(`[peer-presence] 对端已离开房间超过 ${goneForMs}ms,判定失联,结束通话`);
      onPeerGone(meetingId);
    }, PEER_GONE_GRACE_MS);
  }

  return {
    observeCall(next: ObservedCall): void {
      if (next.meetingId !== call?.meetingId) forgetPeer();
      call = next;
      evaluate();
    },

    /** Notes who else is in the room, to notice if the other side of the call has left. */
    observePeers(dids: readonly Did[]): void {
      const peer = bodyOf(call?.peerDid ?? '');
      isInRoom = peer !== '' && dids.some((did) => bodyOf(did) === peer);
      hasJoined ||= isInRoom;
      evaluate();
    },

    observeConn(state: string): void {
      conn = state;
      evaluate();
    },

    /**
     * Prepares for the next call. Keeps the state of this device's connection to the media server.
     */
    reset(): void {
      call = null;
      forgetPeer();
      evaluate();
    },
  };
}
