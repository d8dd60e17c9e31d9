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
  /** Set from the loss of the other side's connection until it is back, so it fires only once. */
  let timer: ReturnType<typeof setTimeout> | undefined;

  function clear(): void {
    quality = 'unknown';
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    ports.onWeakChange(false);
  }

  function evaluate(): void {
    if (!isLiveCall(call) || conn !== 'connected' || quality !== 'lost') {
      clear();
    } else if (timer === undefined) {
      const { meetingId } = call;
      timer = setTimeout(() => {
        console.warn('[peer-link] 对端持续 Lost 15s,请求结束通话');
        ports.onLost(meetingId);
      }, PEER_LINK_LOST_END_MS);
      ports.onWeakChange(true);
    }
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
