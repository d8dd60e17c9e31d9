import type { BuildSettings } from '@/core/build-settings';
import { serveAll } from './http.ts';
import { listenOnLoopback } from './loopback.ts';
import { startRelay } from './relay.ts';
import { playServers } from './servers/index.ts';
import { fileMessage } from './servers/messages.ts';
import { settingsFor } from './settings.ts';
import { openState, type State } from './state.ts';
import { ready } from './verify.ts';

export interface NetworkOptions {
  /** Free ones by default. A taken one fails with the code `EADDRINUSE`. */
  ports?: { http?: number | undefined; relay?: number | undefined };
  /** Where to keep what the network knows. By default it forgets everything when it stops. */
  file?: string;
  now?(): number;
}

export interface LocalNetwork {
  /** Leads an app to this network: see `core/build-config`. */
  readonly config: BuildSettings;
  /** What the servers know, for tests. */
  readonly state: State;
  /** Breaks off all connections to the relay or to the servers. The result brings them back. */
  takeAway(part: 'relay' | 'servers'): Promise<() => Promise<void>>;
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
  const openRelay = (port?: number) =>
    startRelay({
      ...(port && { port }),
      onMessage: ({ contentTopic, payload }) =>
        state.atomic(() => fileMessage(state, now(), contentTopic, payload)),
    });
  let relay = await openRelay(ports.relay);
  const relayPort = Number(relay.address.match(/\/tcp\/(\d+)/)?.[1]);
  const stopRelay = () => relay.stop();

  // Phones remember for days where the store is. One that outlives this run may be elsewhere then.
  const servers = playServers(state, now, () => relay, !file);
  const answer = serveAll(servers, { now, atomic: state.atomic });
  let http = await listenOnLoopback(answer, ports.http).catch(async (error) => {
    await stopRelay();
    state.close();
    throw error;
  });
  const { port } = http;

  return {
    config: settingsFor(`http://127.0.0.1:${port}`, relay.address),
    state,

    async takeAway(part) {
      if (part === 'relay') {
        await stopRelay();
        return async () => {
          relay = await openRelay(relayPort);
        };
      }
      await http.stop();
      return async () => {
        http = await listenOnLoopback(answer, port);
      };
    },

    async stop() {
      await http.stop();
      await stopRelay();
      state.close();
    },
  };
}
