import { contract } from '../contract.ts';
import type { SignIns } from '../gates.ts';
import { type Endpoints, type Handlers, jsonServer, type Server } from '../http.ts';
import { pushServer } from '../push/push-server.ts';
import type { Relay } from '../relay.ts';
import { openSfu, type Sfu } from '../sfu.ts';
import type { State } from '../state.ts';
import type { Known } from '../verify.ts';
import { accountsServer } from './accounts.ts';
import { groupIndexServer } from './groups/group-index.ts';
import { normalGroupsServer } from './groups/normal-groups.ts';
import { privateGroupsServer } from './groups/private-groups.ts';
import { logsServer } from './logs.ts';
import { messagesServer } from './messages.ts';
import { mediaServer, namesServer } from './names.ts';
import { peopleServer } from './people.ts';
import { presenceServer } from './presence.ts';
import { proverServer } from './prover.ts';
import { backupsServer, thresholdServer } from './recovery.ts';
import { relayRestServer } from './relay-rest.ts';
import { scanServer } from './scan.ts';
import { createSignIns } from './sign-in.ts';
import { translationServer } from './translation.ts';

/** All servers that answer over HTTP, by the first part of their paths. */
export function playServers(
  state: State,
  now: () => number,
  relay: () => Relay,
  namesStore: boolean,
  port: () => number,
): { servers: Record<string, Server>; sfu: Sfu } {
  const { signIns, google, apple } = createSignIns(state, now);
  const known = knownFrom(state, now, signIns);
  const play = <E extends Endpoints>(endpoints: E, handlers: Handlers<E>) =>
    jsonServer(endpoints, handlers, known);
  const threshold = (node: string) =>
    play(contract.threshold, thresholdServer(state, node, signIns));

  const store = play(contract.store, {
    ...accountsServer(state, now),
    ...backupsServer(state, now),
    ...messagesServer(state),
    ...presenceServer(state, now),
    ...peopleServer(state, now),
    ...normalGroupsServer(state, now),
    ...privateGroupsServer(state, now),
    ...groupIndexServer(state, now),
    ...pushServer(state),
  });

  const sfu = openSfu(state, known, port);

  const servers = {
    store,
    // The store also answers without the prefix "/store", because relays name only its host and
    // port, but no path.
    v1: within('/v1', store),
    relay: play(contract.relay, relayRestServer(state, now, relay, namesStore, sfu)),
    sfu: within('/sfu', play(contract.sfu, sfu.rest)),
    rtc: sfu.tickets,
    names: play(contract.names, namesServer(state, now)),
    media: mediaServer(state),
    prover: play(contract.prover, proverServer(signIns)),
    scan: play(contract.scan, scanServer(state, now)),
    logs: logsServer(state, known),
    translate: translationServer('pralwen', known),
    'translate-proxy': translationServer('thirdparty', known),
    'threshold/1': threshold('1'),
    'threshold/2': threshold('2'),
    'threshold/3': threshold('3'),
    google,
    apple,
  };
  return { servers, sfu };
}

/**
 * The prefix in the path has chosen the server, and was then removed. It is added again here,
 * because `contract.ts` lists this server's requests with their whole paths.
 */
const within = (prefix: string, server: Server): Server => ({
  answer: (call) => server.answer({ ...call, path: prefix + call.path }),
});

const knownFrom = (state: State, now: () => number, signIns: SignIns): Known => ({
  ...signIns,
  now,
  account: (did) => {
    const account = state.accounts.get(did);
    return account ? { accountIkPub: account.accountIkPub, valid: !account.revoked } : {};
  },
  isRevoked: (signerPub) => state.signers.get(signerPub)?.revoked ?? false,
  device: (deviceId) => {
    const did = state.deviceOwners.get(deviceId);
    return did && state.devices.get(did, deviceId)?.deviceIkPub;
  },
  owner: (groupId) => state.groups.get(groupId)?.owner,
});
