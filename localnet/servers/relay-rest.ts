/** The HTTP endpoints of relays. Messages don't use HTTP: `relay.ts` passes them on. */

import type { relay as endpoints } from '../contract/services.ts';
import type { Handlers } from '../http.ts';
import type { Relay } from '../relay.ts';
import type { Sfu } from '../sfu.ts';
import type { State } from '../state.ts';

/**
 * The address 127.0.0.1, written as a number. Apps ignore a store at "localhost" or "127.0.0.1",
 * but not at this spelling.
 */
const OWN_MACHINE = '0x7f000001';

const HEARTBEAT_SECONDS = 30;
const ONLINE_FOR = 2.5 * HEARTBEAT_SECONDS * 1000;

export const relayRestServer = (
  state: State,
  now: () => number,
  relay: () => Relay,
  namesStore: boolean,
  sfu: Pick<Sfu, 'record'>,
): Handlers<typeof endpoints> => ({
  // Tells apps where the store is. If the list is empty, they use the store from their settings.
  // For backups it is always empty: it could only name that same store, and apps would count it as
  // a second place for backups.
  '/v1/swarm-lookup': ({ type }, { url }) => ({
    endpoints:
      namesStore && type !== 'backup' ? [{ host: OWN_MACHINE, http_port: Number(url.port) }] : [],
    ttl_seconds: 300,
    shard_id: 'local',
  }),
  '/v1/sfu-lookup': () => ({ sfus: [sfu.record()], ttl_seconds: 60 }),
  '/v1/relay-stat': () => ({
    peerId: relay().address.replace(/^.*\/p2p\//, ''),
    sampledAt: now(),
    clients: relay().clients(),
    maxClients: 1000,
    cpu: 0,
    accepting: true,
    region: 'local',
  }),
  '/v1/presence/heartbeat': (request) => {
    const [did, deviceId] = [request.did, request.deviceId].map((id) =>
      Buffer.from(id, 'hex').toString('base64'),
    ) as [string, string];
    const device = state.devices.get(did, deviceId);
    const onlineUntil = now() + ONLINE_FOR;
    if (device) state.devices.set([did, deviceId], { ...device, lastActiveAt: now(), onlineUntil });
    return { onlineUntil, intervalSeconds: HEARTBEAT_SECONDS };
  },
});
