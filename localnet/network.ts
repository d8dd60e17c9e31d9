import type { BuildSettings } from '@/core/build-settings';
import { bodyOf } from '@/lib/did';
import type { PushData } from '@/services/push/fcm-channel';
import { hexToB64 } from '@/services/store/bytes';
import type { Snapshot } from '@/services/wire/gen/signal-v1-meeting';
import { type Answer, serveAll } from './http.ts';
import { type Listening, listenOnLoopback, type UpgradeListener } from './loopback.ts';
import { createPushSender } from './push/push-sender.ts';
import { createPushService, PUSH_PATH } from './push/push-service.ts';
import { startRelay } from './relay.ts';
import { playServers } from './servers/index.ts';
import { fileMessage, fileUnchecked } from './servers/messages.ts';
import { settingsFor } from './settings.ts';
import type { SfuPart } from './sfu.ts';
import { openState, type State } from './state.ts';
import { ready } from './verify.ts';

export interface NetworkOptions {
  /**
   * Free ports by default. If a port is in use, starting fails, for `http` with the code
   * `EADDRINUSE`.
   */
  ports?: { http?: number | undefined; relay?: number | undefined };
  /**
   * The file in which the network keeps its data. Without one, it forgets everything at its end.
   */
  file?: string;
  now?(): number;
}

type Lie = (reply: Readonly<Record<string, unknown>>, asked: string) => object | undefined;

export interface LocalNetwork {
  /** The settings that connect an app to this network, as described in `core/build-config`. */
  readonly config: BuildSettings;
  /** The data of the servers, for tests. */
  readonly state: State;
  /** All calls and meetings of the last half hour. */
  meetings(): Snapshot[];
  /**
   * Breaks all connections to a part of the network, and accepts no new ones. The part is the
   * relay, all other servers, or only the control channels or rooms of meetings. Call the result to
   * bring it back.
   */
  takeAway(part: 'relay' | 'servers' | SfuPart): Promise<() => Promise<void>>;
  /**
   * Makes requests to a path fail: all of them, or only those that contain an id or address, given
   * in hex. Call the result to end it.
   */
  refuse(path: string, about?: string): () => void;
  /** Calls the listener with the body of each request to a path. Call the result to end it. */
  watch(path: string, listener: (body: string) => void): () => void;
  /**
   * Makes a server lie: the function receives each successful reply at a path, together with its
   * request, and may return another reply. Call the result to end it.
   */
  lie(path: string, change: Lie): () => void;
  /**
   * Calls the listener with everything that is published on the relay, as anybody could read it.
   * Call the result to end it.
   */
  overhear(listener: (topic: string, payload: Uint8Array) => void): () => void;
  /**
   * Makes the relay lose messages that it has accepted: they reach neither the store nor anybody,
   * or only the store. Call the result to end it.
   */
  lose(what: 'all' | 'all but the stored'): () => void;
  /** Delivers a payload to the subscribers of a topic, without putting it into the store. */
  forgeLive(topic: string, payload: Uint8Array): void;
  /** Stores a message without the server's checks, even one that its sender may not write. */
  forgeStored(payload: Uint8Array): void;
  /** Calls the listener with each push and the token of its phone. Call the result to end it. */
  overhearPushes(listener: (data: PushData, token: string) => void): () => void;
  /** Sends a push with any content to all phones of an identity. */
  forgePush(did: string, data: PushData): void;
  stop(): Promise<void>;
}

/**
 * Plays every server that the app talks to, on this machine alone. It is for development and tests
 * only: sign-in pages accept any address without a password.
 */
export async function startLocalNetwork({
  ports = {},
  file,
  // Also follows a clock that tests replace later, because apps correct theirs by the servers'.
  now = () => Date.now(),
}: NetworkOptions = {}): Promise<LocalNetwork> {
  await ready;
  const state = openState(file);
  const listeners = new Set<Parameters<LocalNetwork['overhear']>[0]>();
  const refusals = new Set<(path: string, body: Buffer) => boolean>();
  const lies = new Set<(path: string, body: Buffer, answer: Answer) => Answer>();
  const losses = new Set<{ isStored: boolean }>();
  const pushListeners = new Set<Parameters<LocalNetwork['overhearPushes']>[0]>();
  const pushService = createPushService();
  const pushes = createPushSender(state, now, (token, data) => {
    for (const listener of pushListeners) listener(data, token);
    pushService.send(token, data);
  });
  const openRelay = (port?: number) =>
    startRelay({
      ...(port && { port }),
      onMessage({ contentTopic, payload }) {
        for (const listener of listeners) listener(contentTopic, payload);
        const isLost = losses.size > 0;
        if ([...losses].some(({ isStored }) => !isStored)) return false;
        const filed = state.atomic(() => fileMessage(state, now(), contentTopic, payload));
        // Pushes are sent separately, so that a failed push doesn't fail the sender's request.
        if (filed) setImmediate(pushes.announce, filed);
        return !isLost;
      },
    });
  let relay = await openRelay(ports.relay);
  const relayPort = Number(relay.address.match(/\/tcp\/(\d+)/)?.[1]);
  const stopRelay = () => relay.stop();

  // Relays name the store only if the network keeps no data (`!file`). Phones remember its address
  // for days, and after a restart with the same data the store may have another port.
  const { servers, sfu } = playServers(
    state,
    now,
    () => relay,
    !file,
    () => http.port,
  );
  const refuses = (path: string, body: Buffer) => [...refusals].some((test) => test(path, body));
  const falsify = (path: string, body: Buffer, honest: Answer) =>
    [...lies].reduce((answer, lie) => lie(path, body, answer), honest);
  const answer = serveAll(servers, { now, refuses, falsify, atomic: state.atomic });
  const upgrade: UpgradeListener = (request, ...connection) =>
    (request.url?.startsWith(PUSH_PATH) ? pushService : sfu).upgrade(request, ...connection);
  let http: Listening = await listenOnLoopback(answer, ports.http, upgrade).catch(async (error) => {
    await stopRelay();
    state.close();
    throw error;
  });
  const { port } = http;

  return {
    config: settingsFor(`http://localhost:${port}`, relay.address, [sfu.candidate()]),
    state,
    meetings: sfu.meetings,

    async takeAway(part) {
      if (part === 'relay') {
        await stopRelay();
        return async () => {
          relay = await openRelay(relayPort);
        };
      }
      if (part !== 'servers') return sfu.takeAway(part);
      await http.stop();
      return async () => {
        http = await listenOnLoopback(answer, port, upgrade);
      };
    },

    refuse: (path, about = '') =>
      addTo(refusals, (asked, body) => asked.endsWith(path) && body.includes(hexToB64(about))),
    watch: (path, listener) =>
      addTo(refusals, (asked, body) => {
        if (asked.endsWith(path)) listener(body.toString());
        return false;
      }),
    lie: (path, change) =>
      addTo(lies, (asked, body, answer) => {
        const reply = structuredClone(answer.body) as Record<string, unknown>;
        const told = asked.endsWith(path) ? change(reply, body.toString()) : undefined;
        return told ? { ...answer, body: told } : answer;
      }),
    lose: (what) => addTo(losses, { isStored: what !== 'all' }),
    overhear: (listener) => addTo(listeners, listener),
    forgeLive: (topic, payload) => relay.deliver(topic, payload),
    forgeStored: (payload) => state.atomic(() => fileUnchecked(state, now(), payload)),
    overhearPushes: (listener) => addTo(pushListeners, listener),
    forgePush: (did, data) => pushes.forge(hexToB64(bodyOf(did)), data),

    async stop() {
      await http.stop();
      await stopRelay();
      state.close();
    },
  };
}

/** Adds the item, and returns a function that removes it. */
function addTo<T>(set: Set<T>, item: T): () => void {
  set.add(item);
  return () => void set.delete(item);
}
