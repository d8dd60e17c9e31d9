import { contract } from '../contract.ts';
import type { SignIns } from '../gates.ts';
import { type Endpoints, type Handlers, jsonServer, type Server } from '../http.ts';
import type { Relay } from '../relay.ts';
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

/** All that answers over HTTP, by the first part of its addresses. */
export function playServers(
  state: State,
  now: () => number,
  relay: () => Relay,
  namesStore: boolean,
): Record<string, Server> {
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
  });

  return {
    store,
    // Relays name a host and a port, but no path.
    v1: { answer: (call) => store.answer({ ...call, path: `/v1${call.path}` }) },
    relay: play(contract.relay, relayRestServer(state, now, relay, namesStore)),
    names: play(contract.names, namesServer(state, now)),
    media: mediaServer(state),
    prover: play(contract.prover, proverServer(signIns)),
    scan: play(contract.scan, scanServer(state, now)),
    logs: logsServer(state, known),
    'threshold/1': threshold('1'),
    'threshold/2': threshold('2'),
    'threshold/3': threshold('3'),
    google,
    apple,
  };
}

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
