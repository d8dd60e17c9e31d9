import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { isLiveCall, type ObservedCall } from './peer-presence-watch';

export const PEER_LINK_LOST_END_MS = 15_000;

/** What the media room reports about a participant's connection. */
interface LinkQuality {
  meetingId: string;
  did: Did;
  isLocal: boolean;
  quality: string;
}

interface PeerLinkPorts {
  onWeakChange(isWeak: boolean): void;
  /** Called when the other side's connection has been lost for too long, once for each loss. */
  onLost(meetingId: string): void;
  qualitySnapshot?(): readonly LinkQuality[];
}

export type PeerLinkWatch = ReturnType<typeof createPeerLinkWatch>;

/**
 * Reports when the other side's connection is lost or back, and when the loss has lasted too long.
 * While this device's own connection is down, the other side's doesn't count as lost.
 */
export function createPeerLinkWatch(ports: PeerLinkPorts) {
  let call: ObservedCall | null = null;
  let conn = 'idle';
  let quality = 'unknown';
  let lostSince: number | null = null;
  let isWeak = false;
  let isReported = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function setWeak(next: boolean): void {
    if (next === isWeak) return;
    isWeak = next;
    ports.onWeakChange(next);
  }

  function clear(): void {
    clearTimeout(timer);
    lostSince = null;
    quality = 'unknown';
    isReported = false;
    setWeak(false);
  }

  function evaluate(): void {
    if (!isLiveCall(call) || conn !== 'connected' || quality !== 'lost') {
      clear();
      return;
    }
    setWeak(true);
    lostSince ??= serverTimeNow();
    if (isReported) return;

    clearTimeout(timer);
    const remainingMs = PEER_LINK_LOST_END_MS - (serverTimeNow() - lostSince);
    if (remainingMs > 0) {
      timer = setTimeout(evaluate, remainingMs);
      return;
    }
    isReported = true;
    console.warn('[peer-link] 对端持续 Lost 15s,请求结束通话');
    ports.onLost(call.meetingId);
  }

  /**
   * Notes how good the other side's connection is. Reports about other participants and calls are
   * ignored.
   */
  function observeQuality(event: LinkQuality): void {
    if (!call || event.isLocal || event.meetingId !== call.meetingId || conn !== 'connected')
      return;
    const peer = bodyOf(call.peerDid);
    if (peer === '' || bodyOf(event.did) !== peer) return;
    quality = event.quality;
    evaluate();
  }

  function refreshQuality(): void {
    for (const event of ports.qualitySnapshot?.() ?? []) observeQuality(event);
  }

  return {
    observeCall(next: ObservedCall): void {
      const isSame = next.meetingId === call?.meetingId && next.peerDid === call.peerDid;
      const wasLive = isSame && isLiveCall(call);
      if (!isSame) clear();
      call = next;
      evaluate();
      if (isLiveCall(next) && !wasLive) refreshQuality();
    },

    observeConn(state: string): void {
      conn = state;
      if (state !== 'connected') quality = 'unknown';
      evaluate();
      if (state === 'connected') refreshQuality();
    },

    observeQuality,

    reset(): void {
      call = null;
      conn = 'idle';
      clear();
    },
  };
}
