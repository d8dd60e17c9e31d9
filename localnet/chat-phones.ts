import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, vi } from 'vitest';
import { type Did, didHex } from '@/lib/did';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import type { SendOptions } from '@/services/relay/plaintext-sender';
import type { RelayTransport } from '@/services/relay/relay-transport';
import { isReceiptType } from '@/services/wire/message-kinds';
import { startPhone } from './app-phone.ts';
import { type LocalNetwork, startLocalNetwork } from './network.ts';
import { fileMessage } from './servers/messages.ts';

export type World = Awaited<ReturnType<typeof startWorld>>;
export type ChatPhone = Awaited<ReturnType<typeof startChatPhone>>;

/**
 * Phones with real keys, sessions and databases in one process. Only one of them is on at a time.
 * The local store keeps what they publish, but nothing is delivered live: the test passes it on
 * itself.
 */
export async function startWorld(...names: string[]) {
  const network = await startLocalNetwork();
  const sessions: DeviceSession[] = [];
  for (const name of names) sessions.push(await signIn(network, name));
  // Each `signIn` loads the modules anew. These belong to the phone that signed in last.
  const modules = await loadModules();
  const kv = new Map<string, unknown>();
  const secure = new Map<string, string>();

  function turnOn(session: DeviceSession, pendingInbound: object): void {
    modules.setLocalSessionTag(session.ikPub);
    modules.configureMessageDeps({
      kv: {
        get: async (key) => structuredClone(kv.get(key) ?? null),
        set: async (key, value) => void kv.set(key, structuredClone(value)),
        remove: async (key) => void kv.delete(key),
        keysWithPrefix: async () => [],
        removeMany: async () => {},
      },
      secure: {
        async get(key) {
          if (world.isLocked) throw new Error('User interaction is not allowed');
          return secure.get(key) ?? null;
        },
        set: async (key, text) => void secure.set(key, text),
        remove: async (key) => void secure.delete(key),
      },
      deviceSession: {
        loadDeviceSession: async () => session,
        subscribeDeviceSessionSaved: () => () => {},
      },
      pendingInbound: { open: async () => pendingInbound as never },
    });
  }

  const phoneOf = (session: DeviceSession) => startChatPhone(session, { network, modules, turnOn });

  /** Restores an earlier copy of the phones' secure storage. With `owner`, only that phone's. */
  function restore(copy: ReadonlyMap<string, string>, owner?: DeviceSession): void {
    const place = owner ? `.${owner.ikPub.slice(0, 16)}.` : '';
    for (const key of [...secure.keys()]) if (key.includes(place)) secure.delete(key);
    for (const [key, text] of copy) if (key.includes(place)) secure.set(key, text);
  }
  const world = { isLocked: false, network, sessions, modules, kv, secure, restore, phoneOf };
  return world;
}

interface Surroundings {
  network: LocalNetwork;
  modules: Awaited<ReturnType<typeof loadModules>>;
  turnOn(session: DeviceSession, pendingInbound: object): void;
}

async function startChatPhone(session: DeviceSession, { network, modules, turnOn }: Surroundings) {
  const db = await modules.openDatabase(`${session.deviceId}.db`, 'ab'.repeat(32));
  await modules.runMigrations(db, { searchableText: (text) => text });
  const journalled = modules.journalIn(db);
  const journalStore = { ...journalled, journalBatch: vi.fn(journalled.journalBatch) };
  const on = () => turnOn(session, journalStore);
  on();

  const ownDid = modules.did16(session.did);
  const deps = await modules.defaultDecryptorDeps();
  const published: Uint8Array[] = [];
  const publish = vi.fn(async (topic: string, payload: Uint8Array) => {
    fileMessage(network.state, Date.now(), topic, payload);
    published.push(payload);
  });
  const transport = { publish } as unknown as RelayTransport;
  const merge = vi.fn(async (message: RelayEnvelope) => {
    if (message.plaintext && !isReceiptType(message.messageType)) await show(message);
  });

  const unreadable = new Set<string>();
  const account = {
    session: () => session,
    deps: () => deps,
    transport: () => transport,
    sameAccount: () => true,
    waitForBlockList: async () => true,
  };
  const chats = {
    isPersistReady: () => true,
    isAllWritten: async () => true,
    beginMergeBatch() {},
    endMergeBatch() {},
    flushMergeBatch() {},
    allowsIncomingMsg: () => true,
    appendUndecryptable: (_peer: string, { id }: { id: string }) => void unreadable.add(id),
  };
  const dispatcher = { mergeDecrypted: merge };
  const { send } = modules.createPlaintextSender({
    account,
    requestDeviceCheck: async () => {},
    callTiming: { hangupTrace: () => () => {}, inviteTrace: () => () => {} },
  });
  const store = { open: () => journalStore };
  const owed = modules.createOwedMessages({ ...store, chats });
  const journal = modules.createInboundJournal({
    ...{ account, chats, dispatcher, owed, store },
    contactStore: { isBlocked: () => false },
    pastBlocks: { startOfBlock: () => 0, hadBlockEnded: () => false },
  });
  const sendReceipt = vi.fn(async () => {});
  const recovery = modules.createInboundRecovery({
    ...{ account, chats, journal, owed, ...store },
    devices: { replenishOpks: async () => 0 },
    fireDelivered: (messages) => ingress.fireDelivered(messages),
    pullPeer: async () => true,
    sendPlaintext: send,
  });
  const catchUp = vi.fn();
  const ingress = modules.createRealtimeIngress({
    ...{ account, chats, journal, sendReceipt },
    recovery: { ...recovery, catchUp },
    callRefs: { callRefLink: () => null },
    traceReceive() {},
    pullSelfSyncGap: async () => {},
  });

  /** Shows a message as the chat does: each id once, in the order of the senders' clocks. */
  async function show(message: RelayEnvelope): Promise<void> {
    const { hlc, seq, deviceId, plaintext } = message;
    const peer = modules.counterpartOf(message, bytesToHex(ownDid));
    await db.runAsync(
      "INSERT INTO conversation (id, kind, updated_at) VALUES (?, 'direct', 0) ON CONFLICT DO NOTHING",
      [peer],
    );
    await db.runAsync(
      `INSERT INTO message (id, conv_id, sender, body, ts, created_at, order_l, order_c, order_dev, order_seq)
       VALUES (?, ?, ?, ?, 0, 0, ?, ?, ?, ?)`,
      [
        modules.journalIdOf(message),
        peer,
        bytesToHex(message.sender),
        new TextDecoder().decode(plaintext ?? undefined),
        ...[hlc.l, hlc.c, bytesToHex(deviceId), seq],
      ],
    );
  }

  return {
    session,
    did: session.did,
    db,
    journalStore,
    merge,
    publish,
    sendReceipt,
    catchUp,
    recovery,
    unreadable,
    on,
    deps,
    send,

    lastPublished: () => published.at(-1) ?? new Uint8Array(),

    /** Returns the payload that a relay would deliver. */
    async write(to: Did, text: string, options?: SendOptions): Promise<Uint8Array> {
      on();
      await send(to, new TextEncoder().encode(text), options);
      return published.at(-1) ?? new Uint8Array();
    },

    async hear(...payloads: Uint8Array[]): Promise<void> {
      on();
      for (const payload of payloads) await ingress.onIncoming(payload, ownDid);
    },

    /** Fetches what the store holds of the conversation with the peer. */
    async pull(peer: Did): Promise<void> {
      on();
      const neighbours = { account, chats, dispatcher, ingress, journal, owed, recovery };
      const pulling = { ...neighbours, noteMerged() {} };
      await modules.pullPeerPages(pulling, peer, ownDid, undefined, () => true);
    },

    /** How often the session with the other phone was replaced. */
    async sessionChanges({ session: other }: { session: DeviceSession }): Promise<number> {
      on();
      return modules.loadSessionGen(didHex(other.did), other.deviceId);
    },

    async dropSession({ session: other }: { session: DeviceSession }): Promise<void> {
      on();
      await modules.clearSession(didHex(other.did), other.deviceId);
    },

    async texts(peer: string): Promise<string[]> {
      const rows = await db.getAllAsync<{ body: string }>(
        `SELECT body FROM message WHERE conv_id = ?
         ORDER BY order_l, order_c, order_dev, order_seq`,
        [peer],
      );
      return rows.map(({ body }) => body);
    },

    pending: () =>
      db.getAllAsync<{ reason: string; tries: number }>(
        'SELECT reason, tries FROM pending_inbound ORDER BY seq',
      ),
  };
}

async function signIn(network: LocalNetwork, name: string): Promise<DeviceSession> {
  const phone = await startPhone(network.config);
  await phone.enter(`${name}@example.org`);
  const session = await phone.devices.loadDeviceSession();
  if (!session) throw new Error(`${name} is not signed in`);
  expect(await phone.devices.selfDeviceState(session)).toBe('registered');
  return session;
}

async function loadModules() {
  await import('@/core/message-wiring');
  return {
    ...(await import('@/core/message-deps')),
    ...(await import('@/platform/database')),
    ...(await import('@/services/e2ee/ratchet-store')),
    ...(await import('@/services/e2ee/device-signer')),
    ...(await import('@/services/relay/decryptor')),
    ...(await import('@/services/relay/plaintext-sender')),
    ...(await import('@/services/relay/prekey-bundle')),
    ...(await import('@/services/relay/session-lock')),
    ...(await import('@/services/relay/sync/peer-pull')),
    ...(await import('@/services/store/bytes')),
    ...(await import('@/services/store/signed-request')),
    ...(await import('@/state/db/run-migrations')),
    ...(await import('@/services/relay/inbound/journal/open-journal')),
    ...(await import('@/services/relay/inbound/gate/inbound-gate')),
    ...(await import('@/services/relay/inbound/journal/inbound-journal')),
    ...(await import('@/services/relay/inbound/journal/owed-messages')),
    ...(await import('@/services/relay/inbound/inbound-recovery')),
    ...(await import('@/services/relay/inbound/protocol-policy')),
    ...(await import('@/services/relay/inbound/realtime-ingress')),
    ...(await import('@/services/relay/inbound/relay-envelope')),
  };
}
