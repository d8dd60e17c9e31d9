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
  /** Free ones by default. A taken one fails with the code `EADDRINUSE`. */
  ports?: { http?: number | undefined; relay?: number | undefined };
  /** Where to keep what the network knows. By default it forgets everything when it stops. */
  file?: string;
  now?(): number;
}

type Lie = (reply: Readonly<Record<string, unknown>>, asked: string) => object | undefined;

export interface LocalNetwork {
  /** Leads an app to this network: see `core/build-config`. */
  readonly config: BuildSettings;
  /** What the servers know, for tests. */
  readonly state: State;
  /** All calls and meetings of the last half hour. */
  meetings(): Snapshot[];
  /**
   * Breaks off all connections to a part, and takes no new ones: to the relay, to the servers with
   * all that they do, or only to the control channels or the rooms of meetings. The result brings
   * the part back.
   */
  takeAway(part: 'relay' | 'servers' | SfuPart): Promise<() => Promise<void>>;
  /**
   * Lets requests to a path fail: all, or those that hold an id or address, given in hex. The result
   * ends it.
   */
  refuse(path: string, about?: string): () => void;
  /** Sees the body of each request to a path. The result ends it. */
  watch(path: string, listener: (body: string) => void): () => void;
  /**
   * Lets a server lie: the function gets each good reply at a path, with what was asked, and gives
   * another one or leaves it. The result ends it.
   */
  lie(path: string, change: Lie): () => void;
  /** Sees all that is published, as anybody could. The result ends it. */
  overhear(listener: (topic: string, payload: Uint8Array) => void): () => void;
  /** Brings something to the subscribers of a topic, and not into the store. */
  forgeLive(topic: string, payload: Uint8Array): void;
  /** Puts a message into the store that it would refuse, as if its sender could speak there. */
  forgeStored(payload: Uint8Array): void;
  /** Sees each push that sets out, with the token of its phone. The result ends it. */
  overhearPushes(listener: (data: PushData, token: string) => void): () => void;
  /** Sends a push to all phones of an identity, whatever it says. */
  forgePush(did: string, data: PushData): void;
  stop(): Promise<void>;
}

/**
 * Plays every server that the app talks to, on this machine alone. It is for development and tests:
 * whatever somebody says on a sign-in page is believed.
 */
export async function startLocalNetwork({
  ports = {},
  file,
  now = Date.now,
}: NetworkOptions = {}): Promise<LocalNetwork> {
  await ready;
  const state = openState(file);
  const listeners = new Set<Parameters<LocalNetwork['overhear']>[0]>();
  const refusals = new Set<(path: string, body: Buffer) => boolean>();
  const lies = new Set<(path: string, body: Buffer, answer: Answer) => Answer>();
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
        const filed = state.atomic(() => fileMessage(state, now(), contentTopic, payload));
        // As in life it comes on a way of its own, and its failure is no concern of the sender.
        if (filed) setImmediate(pushes.announce, filed);
      },
    });
  let relay = await openRelay(ports.relay);
  const relayPort = Number(relay.address.match(/\/tcp\/(\d+)/)?.[1]);
  const stopRelay = () => relay.stop();

  // Phones remember for days where the store is. One that outlives this run may be elsewhere then.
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
    config: settingsFor(`http://127.0.0.1:${port}`, relay.address, [sfu.candidate()]),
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

/** Gives what takes it out again. */
function addTo<T>(set: Set<T>, item: T): () => void {
  set.add(item);
  return () => void set.delete(item);
}
