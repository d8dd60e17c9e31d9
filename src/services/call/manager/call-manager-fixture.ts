import { vi } from 'vitest';
import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid } from '@/lib/did';
import { createCallManager } from '@/services/call/call-manager';
import { createServerChecks } from '@/services/call/signals/create-server-checks';
import type { InboundCallSignal } from '@/services/call/signals/signaling-client';
import {
  type InviteWindow,
  MeetingState,
  SignalType,
  Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import type { CallEndRecord, CallMediaPort, CallPhase } from './call-manager-types';

export const ME = canonicalDid('1'.repeat(32));
export const PEER = canonicalDid('2'.repeat(32));
export const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
export const MY_DEVICE = new Uint8Array(16).fill(1);
export const OTHER_DEVICE = new Uint8Array(16).fill(2);
const INSTANCE = new Uint8Array(16).fill(3);

export const windowFrom = (startedAt: number): InviteWindow => ({
  inviteId: new Uint8Array(16).fill(4),
  inviter: undefined,
  inviteeDids: [],
  startedAtMs: BigInt(startedAt),
  deadlineMs: BigInt(startedAt + 60_000),
  acceptUntilMs: BigInt(startedAt + 65_000),
});

export const inviteOf = (
  meetingId = MEETING,
  fields: Partial<InboundCallSignal['signal']> = {},
): InboundCallSignal => ({
  type: 'call.invite',
  mediaType: 'audio',
  peerDid: PEER,
  fromSelf: false,
  signal: {
    meetingId,
    ts: serverTimeNow(),
    sfuApiUrl: 'https://sfu/sfu/v1',
    sfuPeerId: 'node',
    sfuWsUrl: 'wss://sfu',
    instanceId: INSTANCE,
    inviteWindow: windowFrom(serverTimeNow()),
    mms: new Uint8Array(32).fill(5),
    ...fields,
  },
});

/**
 * Sets up the call manager of one phone, with a simulated media server. `tell` reports a change of
 * a meeting to the manager, and `steps` lists what the manager did, in order. Tests can make the
 * mocked functions that it calls fail or wait.
 */
export function setUpManager() {
  const steps: string[] = [];
  const records: CallEndRecord[] = [];
  const notices: string[] = [];
  const phases: CallPhase[] = [];
  const snapshots = new Map<string, Snapshot>();
  let listen: (meetingId: string, snapshot: Snapshot | undefined) => void = () => {};

  const ringing = (caller: string, callee: string, startedAt = serverTimeNow()): Snapshot =>
    Snapshot.fromPartial({
      instanceId: INSTANCE,
      state: MeetingState.MEETING_STATE_RINGING,
      creator: { did: caller, deviceId: OTHER_DEVICE },
      calleeDid: callee,
      invitations: [windowFrom(startedAt)],
    });

  const meetings = {
    subscribe: (listener: typeof listen) => {
      listen = listener;
      return () => {};
    },
    open: vi.fn(
      async (meetingId: string, peer: string, _api: string, _id: string, create: boolean) => {
        steps.push(create ? 'create' : 'attend');
        const snapshot =
          snapshots.get(meetingId) ?? (create ? ringing(ME, peer) : ringing(peer, ME));
        snapshots.set(meetingId, snapshot);
        return snapshot;
      },
    ),
    invite: vi.fn(async () => windowFrom(serverTimeNow())),
    signal: vi.fn(async (_meetingId: string, type: SignalType, _clickedAt?: number) => {
      steps.push(SignalType[type].replace('SIGNAL_TYPE_', '').toLowerCase());
    }),
    snapshot: (meetingId: string) => snapshots.get(meetingId),
    now: serverTimeNow,
    close: vi.fn(async (_meetingId: string) => void steps.push('close')),
  };
  const media = {
    locate: vi.fn(async () => ({ wsUrl: 'wss://sfu', apiUrl: 'https://sfu/sfu/v1', peerId: 'n' })),
    prewarm: async () => {},
    standby: vi.fn(async () => true),
    warmAudio() {},
    onParticipantIdentities: vi.fn((_listener: (identities: string[]) => void) => () => {}),
    connect: vi.fn(async (_: Parameters<CallMediaPort['connect']>[0]) => void steps.push('room')),
    disconnect: vi.fn(async () => void steps.push('leave room')),
    audioAfterAnswer: false,
    prepareAudio: vi.fn(async () => {}),
    waitForAudio: vi.fn(async (..._: unknown[]) => {}),
    openAudio: vi.fn(),
    silenceAudio: vi.fn(),
  };
  const recovery = {
    track: vi.fn(async () => {}),
    participate: vi.fn(async () => {}),
    noteSound: async () => {},
    local: vi.fn(async () => {}),
  };
  const signaling = { warmInvite() {}, invite: vi.fn(async () => 1) };
  const state = { isInMeeting: false, knownMeeting: '', isGated: false, hasAcceptedAnother: false };

  const manager = createCallManager({
    selfDid: ME,
    deviceId: MY_DEVICE,
    meetings,
    signaling,
    media,
    recovery,
    startDevices: async () => void steps.push('devices'),
    notify: (text) => notices.push(text),
    onRecord: (record) => records.push(record),
    shouldRing: () => !state.isGated,
    isInMeeting: () => state.isInMeeting,
    knowsMeeting: (meetingId) => state.knownMeeting === meetingId,
    hasAcceptedAnother: () => state.hasAcceptedAnother,
    ...createServerChecks(() => true),
  });
  manager.onStateChange(({ phase }) => {
    if (phases.at(-1) !== phase) phases.push(phase);
  });

  const flush = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

  return {
    ...{ manager, meetings, media, recovery, signaling, state, snapshots },
    ...{ steps, records, notices, phases, flush },

    /**
     * Pretends that the media server reports a change of the meeting. Null means that the
     * connection to the server was lost.
     */
    async tell(change: Partial<Snapshot> | null, meetingId = manager.getState().meetingId) {
      const known = snapshots.get(meetingId);
      if (known && change) snapshots.set(meetingId, { ...known, ...change });
      listen(meetingId, change ? snapshots.get(meetingId) : undefined);
      await flush();
    },

    /** Places a call to PEER, who answers. */
    async talk() {
      void manager.startCall(PEER, 'audio');
      await flush();
      await this.tell({
        state: MeetingState.MEETING_STATE_ACTIVE,
        answeredBy: { did: PEER, deviceId: OTHER_DEVICE },
        connectedAtMs: BigInt(serverTimeNow()),
      });
    },

    /** Receives a call from PEER. */
    async ring(invite = inviteOf()) {
      await manager.onSignal(invite);
      await flush();
    },
  };
}
