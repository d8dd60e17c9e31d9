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
  const relay = await startRelay({
    ...(ports.relay && { port: ports.relay }),
    onMessage: ({ contentTopic, payload }) =>
      state.atomic(() => fileMessage(state, now(), contentTopic, payload)),
  });
  const stop = async () => {
    await relay.stop();
    state.close();
  };
  const answer = serveAll(playServers(state, now, relay), { now, atomic: state.atomic });
  const http = await listenOnLoopback(answer, ports.http).catch(async (error) => {
    await stop();
    throw error;
  });
  return {
    config: settingsFor(`http://127.0.0.1:${http.port}`, relay.address),
    state,
    async stop() {
      await http.stop();
      await stop();
    },
  };
}
