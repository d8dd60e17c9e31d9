import { trace } from '@/diagnostics/app-log';
import { bodyOf } from '@/lib/did';
import { nowMonotonic } from '@/lib/monotonic-clock';
import type { CallRuntimeHost } from '@/services/call/device-store/call-store-types';
import type { LiveKitClient } from '@/services/call-media/media-client';
import type { ConnectionQualityEvent } from '@/services/call-media/media-events';
import {
  CALL_HEARTBEAT_MS,
  CALL_POOR_HOLD_MS,
  createCallNetworkHealthFilter,
  HEALTHY_CALL,
} from '@/services/call-media/network-health';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import type * as SfuConnection from '@/services/sfu/sfu-connection';

interface HealthFeedPorts {
  host: Pick<
    CallRuntimeHost,
    'getState' | 'noteNetworkHealth' | 'noteOwnQuality' | 'noteReconnecting'
  >;
  meetings: Pick<OneToOneMeetings, 'subscribe' | 'snapshot'>;
  media: Pick<LiveKitClient, 'onConnectionQuality' | 'connectionQualitySnapshot' | 'isCutOff'>;
  sfu: Pick<typeof SfuConnection, 'getConnSnapshot' | 'subscribeConn'>;
}

/**
 * Notes in the call's state how good the connection of both sides is. Returns the function that
 * stops it.
 */
export function startCallHealthFeed({ host, meetings, media, sfu }: HealthFeedPorts): () => void {
  let meetingId = '';
  let filter = createCallNetworkHealthFilter();
  let logged = '';
  let ownQuality = 'unknown';
  let recheck: ReturnType<typeof setTimeout> | undefined;

  function refresh(news?: ConnectionQualityEvent): void {
    clearTimeout(recheck);
    const call = host.getState();
    if (call.meetingId !== meetingId) {
      meetingId = call.meetingId;
      filter = createCallNetworkHealthFilter();
      logged = '';
    }
    if (call.phase !== 'connected' && call.phase !== 'rekeying') {
      filter = createCallNetworkHealthFilter();
      ownQuality = 'unknown';
      host.noteNetworkHealth(HEALTHY_CALL);
      return;
    }

    const peer = bodyOf(call.peerDid);
    const known = [...media.connectionQualitySnapshot(), ...(news ? [news] : [])].filter(
      (event) => event.meetingId === meetingId,
    );
    const self = known.findLast(({ isLocal }) => isLocal);
    const selfQuality = self?.quality ?? 'unknown';
    const peerQuality =
      known.findLast(({ isLocal, did }) => !isLocal && bodyOf(did) === peer)?.quality ?? 'unknown';
    const conn = sfu.getConnSnapshot().state;
    const isInRoom = (body: string) =>
      meetings
        .snapshot(meetingId)
        ?.mediaMembers.find(({ device }) => device && bodyOf(device.did) === body)?.connected;
    const peerConnected = isInRoom(peer);
    // If the server reports both sides as disconnected, this device's own connection is down, not
    // the peer's.
    const isRoomLost = peerConnected === false && self && isInRoom(bodyOf(self.did)) === false;

    const now = nowMonotonic();
    ownQuality = conn === 'reconnecting' ? 'lost' : selfQuality;
    const health = filter.update(ownQuality, peerQuality, peerConnected, now);
    host.noteNetworkHealth(health);
    const isLost = selfQuality === 'lost' || media.isCutOff();
    host.noteReconnecting(conn !== 'connected' || isLost || !!isRoomLost);

    const fields = {
      selfQuality,
      peerQuality,
      peerConnected: peerConnected ?? null,
      conn,
      ...health,
    };
    const key = JSON.stringify(fields);
    if (key !== logged) {
      logged = key;
      trace('call.network-health', { meeting: meetingId.slice(0, 8), ...fields });
    }
    const delay = filter.nextDelay(now);
    if (delay !== undefined) recheck = setTimeout(refresh, delay);
  }

  const heartbeat = setInterval(refresh, CALL_HEARTBEAT_MS);
  // The room reports only changes, but the camera turns off only after several reports of a poor
  // connection in a row. So the last value is repeated.
  const reports = setInterval(() => host.noteOwnQuality(ownQuality), CALL_POOR_HOLD_MS);
  const unsubscribe = [
    meetings.subscribe(() => refresh()),
    media.onConnectionQuality((event) => {
      if (event.meetingId === host.getState().meetingId) refresh(event);
    }),
    sfu.subscribeConn(() => refresh()),
  ];

  return () => {
    for (const end of unsubscribe) end();
    clearInterval(heartbeat);
    clearInterval(reports);
    clearTimeout(recheck);
    host.noteNetworkHealth(HEALTHY_CALL);
  };
}
