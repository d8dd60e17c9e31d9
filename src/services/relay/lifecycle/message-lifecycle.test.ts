import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import { canonicalDid, type Did } from '@/lib/did';
import { aDeviceSession, DID } from '@/services/e2ee/device-session-fixture';
import { groupAddr } from '@/services/relay/addresses';
import type { DecryptorDeps } from '@/services/relay/decryptor';
import { gatedProcess, heldMessages } from '@/services/relay/inbound/gate/inbound-gate';
import type { RelayTransport } from '@/services/relay/relay-transport';
import { ASK_ALL, ASK_MISSED } from '@/services/relay/sync/offline-pulls';
import { createMessageLifecycle } from './message-lifecycle';
import { getNetPhase, noteNetStep, resetNetPhase } from './net-phase';

const BEN = canonicalDid('b'.repeat(32));
const GROUP = '7'.repeat(32);

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  resetNetPhase();
  noteNetStep('store', 'ok');
  noteNetStep('blocks', 'ok');
});
afterEach(() => vi.useRealTimers());

function playRelay() {
  const handlers = new Map<string, (payload: Uint8Array) => void>();
  let tellHealth = (_isHealthy: boolean) => {};
  let tellRecovered = () => {};
  const transport = {
    state: 'idle' as const,
    connect: vi.fn(async () => {}),
    disconnect: vi.fn(async () => {}),
    publish: async () => {},
    subscribe(topic, handler) {
      handlers.set(topic, handler);
      return () => void handlers.delete(topic);
    },
    onFilterHealth(listener) {
      tellHealth = listener;
      listener(true);
      return () => {};
    },
    onRealtimeRecovered(listener) {
      tellRecovered = listener;
      return () => {};
    },
    refreshSubscriptions: vi.fn(async () => {}),
  } satisfies RelayTransport;
  return {
    transport,
    topics: () => [...handlers.keys()],
    deliver: (payload: Uint8Array) => {
      for (const handle of handlers.values()) handle(payload);
    },
    tellHealth: (isHealthy: boolean) => tellHealth(isHealthy),
    tellRecovered: () => tellRecovered(),
  };
}

function setUp() {
  const relay = playRelay();
  const phone = { session: aDeviceSession() as ReturnType<typeof aDeviceSession> | null };
  const nothing = async () => {};
  const deps = () => ({ dispose: vi.fn(), receiveBatches: { close: nothing } }) as never;
  const noted = () => new Map([['left', 1]]);
  const ingress = {
    ...{ pushedCallInFlight: new Map(), deliveredWm: noted() },
    onIncoming: vi.fn(nothing),
  };
  const pulls = {
    run: vi.fn(async (_isCurrent: () => boolean, _askedBefore?: number) => 0),
    chatsRead: nothing,
    pullPeer: vi.fn(async () => true),
    pullNewContacts: nothing,
    isComplete: true,
    syncMerged: 0,
  };
  const calls = { follow() {}, start: nothing, stop: vi.fn(), noteConnected() {} };
  const rtFrontierFails = new Map([['left', new Set<string>()]]);
  const recovery = { rehandshakeAt: noted(), escapeRounds: noted(), rtFrontierFails };
  const ports = {
    loadDeviceSession: vi.fn(async () => phone.session),
    ownerDid: vi.fn((): Did | null => null),
    flushOutbox: vi.fn(nothing),
    defaultDecryptorDeps: async (): Promise<DecryptorDeps> => deps(),
    bindSenders: vi.fn(),
    unbindSenders: vi.fn(),
    prewarmRelays: vi.fn(),
    retryPendingPublish: async () => false,
    requestDeviceCheck: vi.fn(nothing),
    replaceOpksOnce: nothing,
    topUpOpksIfNeeded: nothing,
    loadGroupVisibleFrom: nothing,
    subscribeMyGroups: () => () => {},
    subscribe: () => () => {},
    refreshGroupSubs: vi.fn(),
    recoverRestoredGroupKeys: vi.fn(),
    reconcilePrivacyMembership: nothing,
    releaseGroupSubscriptions: vi.fn(),
    clearGroupState: vi.fn(),
    forgetEpochLooks: vi.fn(),
    retryOwedReceipts: vi.fn(),
    pullGroup: vi.fn(async () => false),
    waitsForKey: async () => false,
    getMyGroupIds: () => [GROUP],
  };
  const lifecycle = createMessageLifecycle({
    ...{
      ...ports,
      chats: ports,
      contactStore: ports,
      devices: ports,
      groups: ports,
      groupStore: ports,
    },
    ...{ calls, ingress, pulls, recovery, senders: ports, sending: ports },
  });
  const settled = () => vi.advanceTimersByTimeAsync(0);
  const start = async () => {
    await lifecycle.onAccountChanged(relay.transport);
    await settled();
  };
  const signIn = (did: Did) => {
    phone.session = aDeviceSession(did);
  };
  return { ...ports, ...relay, calls, ingress, pulls, lifecycle, phone, settled, start, signIn };
}

test('receives for whoever is signed in, and for nobody else', async () => {
  const { lifecycle, start, signIn, phone, topics, deliver, ingress, ...rest } = setUp();
  phone.session = null;
  await start();
  expect(rest.calls.stop).toHaveBeenCalled();
  expect(topics()).toEqual([]);

  signIn(DID);
  await start();
  expect(lifecycle.isConnected()).toBe(true);
  expect(getNetPhase()).toBe('connected');
  const payload = Uint8Array.of(1);
  deliver(payload);
  expect(ingress.onIncoming).toHaveBeenCalledWith(payload, expect.any(Uint8Array), 'high');
  expect(rest.bindSenders).toHaveBeenCalledOnce();
  expect(rest.requestDeviceCheck).toHaveBeenCalledWith('relay-start');
  await start();
  expect(rest.bindSenders).toHaveBeenCalledOnce();

  signIn(BEN);
  await start();
  expect(topics()).toEqual([`/im/1/0x${'b'.repeat(32)}/proto`]);
  expect(rest.transport.disconnect).not.toHaveBeenCalled();
  expect(ingress.deliveredWm.size).toBe(0);

  await lifecycle.stop();
  expect(rest.transport.disconnect).toHaveBeenCalledOnce();
  expect(topics()).toEqual([]);
  expect(lifecycle.session()).toBeNull();
});

test('while another identity has the chats already, nothing is sent or taken in', async () => {
  const { lifecycle, start, phone, ownerDid } = setUp();
  await start();
  ownerDid.mockReturnValue(DID);
  expect(lifecycle.sameAccount(phone.session)).toBe(true);
  ownerDid.mockReturnValue(BEN);
  expect(lifecycle.sameAccount(phone.session)).toBe(false);
});

test('what waits for an earlier message waits for its identity alone', async () => {
  const { start, signIn } = setUp();
  await start();
  configureMessageDeps({ kv: { get: async () => null } as never });
  const ben = hexToBytes('b'.repeat(32));
  // These bytes say that many earlier messages were sent, so the message has to wait for them.
  const wrap = new Uint8Array(48).fill(1);
  const bundle = { senderId: ben, body: ben, wraps: [{ wrap }], sigSigner: ben };
  const early = { ...{ sender: ben, deviceId: ben, bundle }, ...{ seq: 9, messageType: 0 } };
  await gatedProcess([early as never], hexToBytes('a'.repeat(32)), () => null, ben);
  expect(heldMessages('b'.repeat(32))).toHaveLength(1);
  signIn(canonicalDid('c'.repeat(32)));
  await start();
  expect(heldMessages('b'.repeat(32))).toEqual([]);
});

test('a stop while it starts, and one while it connects, leave nothing running', async () => {
  const { lifecycle, transport, topics, start, settled } = setUp();
  void lifecycle.onAccountChanged(transport);
  await lifecycle.stop();
  await lifecycle.whenSettled();
  expect(lifecycle.session()).toBeNull();

  let connect = () => {};
  const connecting = new Promise<undefined>((resolve) => {
    connect = () => resolve(undefined);
  });
  transport.connect.mockReturnValueOnce(connecting);
  await start();
  await lifecycle.stop();
  connect();
  await settled();
  expect(topics()).toEqual([]);
  transport.connect.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(transport.connect).not.toHaveBeenCalled();
});

test('stored messages come while the relay is away, and texts go out once it is back', async () => {
  const { lifecycle, transport, start, pulls, flushOutbox, retryOwedReceipts } = setUp();
  transport.connect.mockRejectedValue(new Error('no relay'));
  await start();
  expect(pulls.run).toHaveBeenCalledOnce();
  expect(getNetPhase()).toBe('failed');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(transport.connect).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(pulls.run).toHaveBeenCalledTimes(2);

  const isConnected = lifecycle.ensureWakuConnected();
  expect(transport.connect).toHaveBeenCalledTimes(3);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await isConnected).toBe(false);
  expect(flushOutbox).not.toHaveBeenCalled();
  await lifecycle.refreshRealtimeIfLost('network');
  expect(transport.connect).toHaveBeenCalledTimes(4);
  transport.connect.mockResolvedValue(undefined);
  const isBack = lifecycle.ensureWakuConnected();
  await vi.advanceTimersByTimeAsync(200);
  expect(await isBack).toBe(true);
  expect(flushOutbox).toHaveBeenCalledOnce();
  expect(retryOwedReceipts).toHaveBeenCalledOnce();
  expect(getNetPhase()).toBe('connected');
  pulls.run.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(pulls.run).not.toHaveBeenCalled();
});

test('another network ends the attempt to connect over the former one', async () => {
  const { lifecycle, transport, start, settled } = setUp();
  transport.connect.mockImplementationOnce(
    () =>
      new Promise((_, reject) => {
        transport.disconnect.mockImplementationOnce(async () => reject(new Error('superseded')));
      }),
  );
  await start();
  await lifecycle.refreshRealtimeIfLost('foreground');
  await settled();
  expect(lifecycle.isConnected()).toBe(false);
  await lifecycle.refreshRealtimeIfLost('network');
  await settled();
  expect(lifecycle.isConnected()).toBe(true);
});

test('who could not be asked is asked again, less and less often', async () => {
  const { lifecycle, start, pulls } = setUp();
  pulls.isComplete = false;
  await start();
  pulls.run.mockClear();
  await vi.advanceTimersByTimeAsync(15_000 + 30_000 + 60_000);
  expect(pulls.run).toHaveBeenCalledTimes(3);
  expect(pulls.run).toHaveBeenLastCalledWith(expect.any(Function), ASK_MISSED);

  // A retry fetches only the messages of people whom the last sync has missed. A full sync that is
  // requested meanwhile must follow it.
  let end = () => {};
  pulls.run.mockImplementationOnce(() => new Promise((resolve) => (end = () => resolve(0))));
  await vi.advanceTimersByTimeAsync(120_000);
  const all = lifecycle.syncOffline();
  end();
  await all;
  expect(pulls.run).toHaveBeenLastCalledWith(expect.any(Function), ASK_ALL);
  pulls.run.mockClear();

  pulls.isComplete = true;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(pulls.run).toHaveBeenCalledOnce();

  pulls.isComplete = false;
  await lifecycle.syncOffline();
  await lifecycle.stop();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(pulls.run).toHaveBeenCalledTimes(2);
});

test('once subscriptions deliver, only those are asked again who were asked before', async () => {
  const { lifecycle, start, tellRecovered, pulls, settled } = setUp();
  await start();
  const before = () => pulls.run.mock.lastCall?.[1];
  expect(before()).toBe(ASK_ALL);
  const now = performance.now();
  tellRecovered();
  await settled();
  expect(before()).toBe(now + 5000);

  let end = () => {};
  pulls.run.mockReturnValueOnce(
    new Promise((resolve) => {
      end = () => resolve(0);
    }),
  );
  tellRecovered();
  await settled();
  void lifecycle.syncOffline({ afterCurrent: true });
  tellRecovered();
  end();
  await settled();
  expect(before()).toBe(ASK_ALL);
});

test('while subscriptions deliver nothing, the store is asked', async () => {
  const { start, tellHealth, tellRecovered, pulls, settled } = setUp();
  await start();
  pulls.run.mockClear();
  tellHealth(false);
  tellHealth(false);
  await settled();
  expect(pulls.run).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(pulls.run).toHaveBeenCalledTimes(3);
  // Some phones wrongly report that they have no network. So the store is still asked, unless the
  // last sync failed.
  noteNetStep('phone', 'fail');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(pulls.run).toHaveBeenCalledTimes(4);
  pulls.isComplete = false;
  await vi.advanceTimersByTimeAsync(600_000);
  noteNetStep('phone', 'ok');
  expect(pulls.run).toHaveBeenCalledTimes(4);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(pulls.run).toHaveBeenCalledTimes(5);
  pulls.isComplete = true;
  tellHealth(true);
  tellRecovered();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(pulls.run).toHaveBeenCalledTimes(6);
});

test('an app that comes back starts with a new node', async () => {
  const { lifecycle, start, transport, topics, phone } = setUp();
  await start();
  await lifecycle.refreshRealtime('call-push');
  expect(transport.refreshSubscriptions).toHaveBeenCalledWith('call-push');
  await lifecycle.reconnect(transport);
  await vi.advanceTimersByTimeAsync(0);
  expect(transport.disconnect).toHaveBeenCalledOnce();
  expect(topics()).toHaveLength(1);
  phone.session = null;
  await lifecycle.reconnect(transport);
  expect(transport.disconnect).toHaveBeenCalledOnce();
});

test('a push fetches its conversation, however long everybody else takes', async () => {
  const { lifecycle, start, pullGroup, pulls, settled } = setUp();
  const ben = { peerDid: BEN };
  expect(await lifecycle.pullForPush(ben)).toBeNull();
  await start();
  pulls.pullPeer.mockImplementationOnce(async () => {
    pulls.syncMerged += 3;
    return true;
  });
  expect(await lifecycle.pullForPush(ben)).toBe(3);
  const groupAddrHex = bytesToHex(groupAddr(Buffer.from(GROUP, 'hex')));
  expect(await lifecycle.pullForPush({ groupAddrHex })).toBe(-1);
  pullGroup.mockResolvedValueOnce(true);
  expect(await lifecycle.pullForPush({ groupAddrHex })).toBe(0);
  expect(pullGroup).toHaveBeenCalledWith(GROUP);
  expect(await lifecycle.pullForPush({ groupAddrHex: 'ff' })).toBeNull();

  pulls.pullPeer.mockClear();
  const pushes = [1, 2, 3].map(() => lifecycle.pullForPush(ben, { afterCurrent: true }));
  expect(await Promise.all(pushes)).toEqual([0, 0, 0]);
  expect(pulls.pullPeer).toHaveBeenCalledTimes(2);

  pulls.run.mockReturnValueOnce(new Promise(() => {}));
  void lifecycle.syncOffline();
  await settled();
  expect(await lifecycle.pullForPush(ben)).toBe(-1);
  pulls.pullPeer.mockClear();
  // Other messages arrive meanwhile, but not the one that the push announced.
  pulls.pullPeer.mockImplementationOnce(async () => {
    pulls.syncMerged += 3;
    return false;
  });
  expect(await lifecycle.pullForPush(ben, { afterCurrent: true })).toBe(-1);
  expect(pulls.pullPeer).toHaveBeenCalledOnce();
});

test('messages wait until it is known who is blocked', async () => {
  const { lifecycle, start, phone } = setUp();
  const isReady = () => lifecycle.waitForBlockList(phone.session);
  expect(await isReady()).toBe(false);
  await start();
  expect(await isReady()).toBe(true);
  lifecycle.setBlockListGate(BEN, Promise.resolve());
  expect(await isReady()).toBe(false);

  let open = () => {};
  const blocks = new Promise<void>((resolve) => {
    open = resolve;
  });
  lifecycle.setBlockListGate(DID, blocks);
  const waiting = isReady();
  lifecycle.setBlockListGate(DID, Promise.reject(new Error('offline')));
  open();
  expect(await waiting).toBe(false);
});
