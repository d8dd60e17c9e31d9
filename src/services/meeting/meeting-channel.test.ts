import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readDiagLog } from '@/diagnostics/push-diag-log';
import {
  ClientFrame,
  Join,
  JoinMode,
  MeetingKind,
  MeetingState,
  type Operation,
  PeerEventKind,
  ResultCode,
  ServerFrame,
  Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { createMeetingChannels } from './meeting-channel';
import { MEETING_JOIN_SUBPROTOCOL } from './meeting-join';

const NOW = 1_700_000_000_000;
const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const id = (byte: number) => new Uint8Array(16).fill(byte);
const { MEETING_STATE_ACTIVE, MEETING_STATE_ENDED } = MeetingState;

const snapshotOf = (stateVersion: number, changes: Partial<Snapshot> = {}) =>
  Snapshot.fromPartial({
    meetingId: MEETING,
    instanceId: id(1),
    stateVersion: BigInt(stateVersion),
    state: MEETING_STATE_ACTIVE,
    createId: id(2),
    ...changes,
  });

const ticketOf = (jwt: string) => ({
  jwt,
  wsUrl: 'wss://sfu.example',
  identity: 'me',
  expiresAtMs: 0n,
});

type Frame = { [Member in keyof ServerFrame]?: Partial<ServerFrame[Member]> };

/** The server's side of a connection. */
function createSocket(protocol: string) {
  const sent: ClientFrame[] = [];
  const socket = {
    protocol,
    onopen: null as (() => void) | null,
    onmessage: null as ((event: { data: unknown }) => void) | null,
    onerror: null as (() => void) | null,
    onclose: null as (() => void) | null,
    send: (bytes: Uint8Array) => void sent.push(ClientFrame.decode(bytes)),
    close: vi.fn(),
  };
  const raw = (data: unknown) => socket.onmessage?.({ data });
  return {
    sent,
    socket,
    raw,
    say(frame: Frame) {
      const complete = ServerFrame.fromPartial(frame as ServerFrame);
      raw(Uint8Array.from(ServerFrame.encode(complete).finish()).buffer);
    },
  };
}

function setUp({ protocol = '', mode = JoinMode.JOIN_MODE_CREATE, trueServer = '' } = {}) {
  const connections: (ReturnType<typeof createSocket> & { headers?: object })[] = [];
  let mediaAlive = false;
  let correctionMs = 0;
  let returnToFront = () => {};
  const createMeetingChannel = createMeetingChannels({
    appState: {
      subscribe(listener) {
        returnToFront = () => listener('active');
        return () => {
          returnToFront = () => {};
        };
      },
    },
    openSocket(_address, options) {
      const connection = createSocket(protocol);
      connections.push({ ...connection, headers: options?.headers });
      return connection.socket as unknown as WebSocket;
    },
    watchServer: () => ({ isAway: async () => false, noteReached() {} }),
    meetingServer: async () => trueServer,
    now: Date.now,
    serverTimeNow: () => Date.now() + correctionMs,
    nowMonotonic: Date.now,
  });
  const creates = mode === JoinMode.JOIN_MODE_CREATE;
  const channel = createMeetingChannel({
    apiUrl: 'https://sfu.example/sfu/v1',
    join: {
      meetingId: MEETING,
      did: `did:zq:${'1'.repeat(32)}`,
      deviceId: id(3),
      mode,
      kind: creates ? MeetingKind.MEETING_KIND_GROUP : 0,
      createId: creates ? id(2) : id(0),
      clientVersion: '0.6.0',
    },
    signJoin: async (join) => Join.fromPartial(join),
    mediaAlive: () => mediaAlive,
  });
  const statuses: string[] = [];
  channel.subscribeStatus((status) => statuses.push(status));
  const heard: ServerFrame[] = [];
  channel.subscribe((frame) => heard.push(frame));

  /** Opens the socket of the newest connection, and returns that connection. */
  async function connected() {
    await vi.advanceTimersByTimeAsync(0);
    const connection = connections.at(-1);
    if (!connection) throw new Error('no connection');
    connection.socket.onopen?.();
    return connection;
  }

  return {
    channel,
    connections,
    connected,
    statuses,
    heard,
    returnToFront: () => returnToFront(),
    setMediaAlive(alive: boolean) {
      mediaAlive = alive;
    },
    correctClock(ms: number) {
      correctionMs = ms;
    },

    async join(snapshot = snapshotOf(1), serverTime = NOW) {
      const opening = channel.open();
      const server = await connected();
      const serverTimeMs = BigInt(serverTime);
      server.say({ joinAck: { snapshot, serverTimeMs, ticket: ticketOf('first') } });
      return { server, first: await opening };
    },
  };
}

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Advances the clock. If `server` is given, it answers the heartbeats in that time. */
async function pass(ms: number, server?: ReturnType<typeof createSocket>) {
  for (let passed = 0; passed < ms; passed += 1000) {
    await vi.advanceTimersByTimeAsync(1000);
    const ping = server?.sent.at(-1)?.ping;
    if (ping) server?.say({ pong: { ...ping, serverTimeMs: BigInt(Date.now()) } });
  }
}

const leave = (operation: Operation) => ({ leave: { operation } });

test('a way into the own meeting is signed for its server alone', async () => {
  const mode = JoinMode.JOIN_MODE_ATTEND;
  const { channel, connections } = setUp({ mode, trueServer: 'https://other.example/sfu/v1' });
  await expect(channel.open()).rejects.toMatchObject({ code: 'PROTOCOL' });
  expect(connections).toEqual([]);
  await setUp({ mode, trueServer: 'https://sfu.example/sfu/v1/' }).join();
});

test('joins by the handshake, or by the first frame where the server took none from it', async () => {
  const phone = setUp({ protocol: MEETING_JOIN_SUBPROTOCOL });
  const opening = [phone.channel.open(), phone.channel.open()];
  const server = await phone.connected();
  expect(server.headers).toHaveProperty('X-Meeting-Join');
  expect(server.sent).toEqual([]);
  server.say({ joinAck: { snapshot: snapshotOf(1), serverTimeMs: BigInt(NOW + 5000) } });
  expect(await Promise.all(opening)).toEqual([snapshotOf(1), snapshotOf(1)]);
  expect(phone.channel.serverNow()).toBe(NOW + 5000);

  const browser = setUp();
  const { server: other } = await browser.join();
  expect(other.sent[0]?.join).toMatchObject({ mode: JoinMode.JOIN_MODE_CREATE, ts: BigInt(NOW) });
  expect(browser.channel.getTicket()?.jwt).toBe('first');
});

test('a meeting that is over tells so, and closes', async () => {
  const { channel, join, statuses } = setUp({ mode: JoinMode.JOIN_MODE_ATTEND });
  const over = snapshotOf(4, { state: MEETING_STATE_ENDED });
  expect((await join(over)).first).toEqual(over);
  expect(statuses).toEqual(['joining', 'ready', 'closed']);
  expect(() => channel.operation()).toThrow('not active');
  await expect(channel.open()).rejects.toMatchObject({ code: 'CLOSED' });
});

test('nobody has answered if the server names an empty device', async () => {
  const answeredBy = { did: '', deviceId: new Uint8Array() };
  const { first } = await setUp().join(snapshotOf(1, { answeredBy }));
  expect(first.answeredBy).toBeUndefined();
});

test('an answer finds its request, and its ticket counts only if no newer snapshot came', async () => {
  const { channel, join, heard } = setUp();
  const { server } = await join();
  const operation = channel.operation();
  const answered = channel.request({ refreshTicket: { operation } });
  await expect(channel.request({ refreshTicket: { operation } })).rejects.toMatchObject({
    code: ResultCode.RESULT_CODE_IN_PROGRESS,
  });
  await expect(channel.request(leave(operation))).rejects.toMatchObject({
    code: ResultCode.RESULT_CODE_REQUEST_CONFLICT,
  });

  server.say({ state: { snapshot: snapshotOf(3) } });
  expect(channel.getTicket()).toBeUndefined();
  const result = {
    ...operation,
    code: ResultCode.RESULT_CODE_OK,
    stateVersion: 2n,
    ticket: ticketOf('old'),
  };
  server.say({ result });
  expect((await answered).result?.ticket).toBeUndefined();
  expect(channel.getTicket()).toBeUndefined();

  const again = channel.request({ refreshTicket: { operation } });
  server.say({ result: { ...result, stateVersion: 3n, ticket: ticketOf('new') } });
  await again;
  expect(channel.getTicket()?.jwt).toBe('new');

  const refused = channel.request(leave(channel.operation()));
  const { requestId } = server.sent.at(-1)?.leave?.operation ?? { requestId: id(0) };
  server.say({
    result: { ...result, requestId, ticket: undefined, code: ResultCode.RESULT_CODE_NOT_HOST },
  });
  await expect(refused).rejects.toMatchObject({ code: ResultCode.RESULT_CODE_NOT_HOST });

  const before = heard.length;
  server.say({ result: { ...result, requestId: id(9) } });
  server.say({ state: { snapshot: snapshotOf(2) } });
  server.say({ signal: { instanceId: id(8), stateVersion: 9n } });
  server.say({ peer: { instanceId: id(1), stateVersion: 2n } });
  expect(heard).toHaveLength(before);
  server.say({
    peer: { instanceId: id(1), stateVersion: 3n, kind: PeerEventKind.PEER_EVENT_KIND_LEFT },
  });
  expect(heard).toHaveLength(before + 1);
});

test.each<[string, (server: ReturnType<typeof createSocket>) => void]>([
  ['a text', ({ raw }) => raw('text')],
  ['nothing', ({ raw }) => raw(new ArrayBuffer(0))],
  ['too much', ({ raw }) => raw(new ArrayBuffer(262_145))],
  ['garbage', ({ raw }) => raw(Uint8Array.of(0xff).buffer)],
  ['two things at once', ({ say }) => say({ pong: {}, state: { snapshot: snapshotOf(2) } })],
  [
    'another meeting',
    ({ say }) => say({ state: { snapshot: snapshotOf(2, { meetingId: 'A'.repeat(22) }) } }),
  ],
  [
    'another instance',
    ({ say }) => say({ state: { snapshot: snapshotOf(2, { instanceId: id(7) }) } }),
  ],
  [
    'thousands of members',
    ({ say }) => {
      const member = { device: undefined, connected: true, publishAllowed: true };
      say({ state: { snapshot: snapshotOf(2, { mediaMembers: Array(3000).fill(member) }) } });
    },
  ],
])('a server that sends %s is left for good', async (_, send) => {
  const { channel, join, connections } = setUp();
  const { server } = await join();
  const pending = channel.request(leave(channel.operation()));
  const isRefused = expect(pending).rejects.toMatchObject({ code: 'PROTOCOL' });
  send(server);
  await isRefused;
  await pass(5000);
  expect(channel.getStatus()).toBe('closed');
  expect(connections).toHaveLength(1);
});

test('comes back after a silence as one who attends, and says what became uncertain', async () => {
  const { channel, join, connected, statuses } = setUp();
  const { server } = await join();
  await pass(6000, server);
  expect(statuses).toEqual(['joining', 'ready']);
  // The page was suspended, and the server's answers are still waiting to be read.
  vi.setSystemTime(Date.now() + 8000);
  await pass(4000, server);
  expect(statuses).toEqual(['joining', 'ready']);

  const operation = channel.operation();
  const asked = channel.request(leave(operation));
  const isLost = expect(asked).rejects.toMatchObject({ code: 'DISCONNECTED' });
  await pass(6000);
  await isLost;
  expect((await readDiagLog()).map(({ msg }) => msg)).toContain('heartbeat-timeout');
  expect(channel.getStatus()).toBe('reconnecting');
  await expect(channel.request(leave(operation))).rejects.toMatchObject({ code: 'DISCONNECTED' });

  await pass(1000);
  const next = await connected();
  expect(next.sent[0]?.join?.mode).toBe(JoinMode.JOIN_MODE_ATTEND);
  const opening = channel.open();
  next.say({ joinAck: { snapshot: snapshotOf(2), serverTimeMs: BigInt(NOW) } });
  expect(await opening).toEqual(snapshotOf(2));
  server.say({ state: { snapshot: snapshotOf(9) } });
  expect(channel.getSnapshot()?.stateVersion).toBe(2n);

  // The same request may be sent again, because the server carries it out only once.
  const again = channel.request(leave(operation));
  next.say({ result: { ...operation, code: ResultCode.RESULT_CODE_OK, stateVersion: 2n } });
  await again;
});

test('a call that rings outlives the discovery that the clock is ten minutes off', async () => {
  const { channel, correctClock, join, statuses } = setUp();
  correctClock(5000);
  const { server } = await join();
  expect(server.sent[0]?.join?.ts).toBe(BigInt(NOW + 5000));
  correctClock(600_000);
  await pass(6000, server);
  expect(statuses).toEqual(['joining', 'ready']);
  expect(channel.serverNow()).toBe(Date.now());
});

test('no server gets a join that is signed for a later day', async () => {
  const { join, connected } = setUp();
  const { server } = await join(snapshotOf(1), NOW + 10 * 365 * 24 * 3_600_000);
  server.socket.onclose?.();
  await vi.advanceTimersByTimeAsync(1000);
  const again = await connected();
  expect(Number(again.sent[0]?.join?.ts)).toBeLessThanOrEqual(Date.now());
});

test('gives up after 20 seconds, but not while sound and picture flow', async () => {
  const silent = setUp();
  const { server } = await silent.join();
  server.socket.onclose?.();
  await vi.advanceTimersByTimeAsync(19_999);
  expect(silent.channel.getStatus()).not.toBe('closed');
  await vi.advanceTimersByTimeAsync(1);
  expect(silent.channel.getStatus()).toBe('closed');

  const talking = setUp();
  talking.setMediaAlive(true);
  (await talking.join()).server.socket.onclose?.();
  await vi.advanceTimersByTimeAsync(50_000);
  expect(talking.channel.getStatus()).not.toBe('closed');
  talking.setMediaAlive(false);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(talking.channel.getStatus()).toBe('closed');
});

test('looks again when the app returns to the front', async () => {
  const { channel, join, returnToFront } = setUp();
  const { server } = await join();
  returnToFront();
  expect(channel.getStatus()).toBe('syncing');
  await expect(channel.request(leave(channel.operation()))).rejects.toThrow('synchronize');
  const { sync } = server.sent.at(-1) ?? {};
  server.say({ state: { requestId: sync?.requestId, snapshot: snapshotOf(2) } });
  await channel.afterSync();
  expect(channel.getStatus()).toBe('ready');

  // The connection breaks, and the app is suspended for a minute. No timer runs meanwhile, so the
  // channel has to look at the clock.
  server.socket.onclose?.();
  vi.setSystemTime(NOW + 60_000);
  returnToFront();
  expect(channel.getStatus()).toBe('closed');
});

test('a refusal ends the join, and later only what was asked', async () => {
  const refused = setUp();
  const opening = refused.channel.open();
  const isRefused = expect(opening).rejects.toMatchObject({ code: ResultCode.RESULT_CODE_BUSY });
  (await refused.connected()).say({ error: { code: ResultCode.RESULT_CODE_BUSY } });
  await isRefused;
  expect(refused.channel.getStatus()).toBe('closed');

  const { channel, join } = setUp();
  const { server } = await join();
  const { requestId, instanceId } = channel.operation();
  const asked = channel.request(leave({ requestId, instanceId }));
  server.say({ error: { requestId, code: ResultCode.RESULT_CODE_RATE_LIMITED } });
  await expect(asked).rejects.toMatchObject({ code: ResultCode.RESULT_CODE_RATE_LIMITED });
  expect(channel.getStatus()).toBe('ready');
});
