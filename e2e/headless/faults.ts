import { hexToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { keyValue } from '@/platform/storage/key-value';
import { secureStore } from '@/platform/storage/secure-store';
import { wakuTransport } from '@/platform/waku';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import {
  clearGroupKeyRing,
  heldGroupKeys,
  putGroupKeys,
} from '@/services/groups/keys/group-keyring';
import { buildGroupBundle } from '@/services/groups/wire/group-bundle';
import { outgoingHead, publishToGroup } from '@/services/groups/wire/group-wire-message';
import {
  publishKeyUpdate,
  publishPrivacyGroupMessage,
} from '@/services/groups/wire/privacy-group-transport';
import { relayService } from '@/services/relay/relay-service';
import { publishTopic, subscribeTopic } from '@/services/relay/topics';
import { MSG_TYPE } from '@/services/wire/message-types';
import { encodeGroupBundle } from '@/services/wire/relay-codec';
import { getAccountDb } from '@/state/db/account-db';
import type { groupSecrets } from './groups.ts';

// Commands for faults of a phone, and for attacks over the relay.

/** Sets the phone's clock ahead by this time. */
export function setClockAhead(ms: number): void {
  const now = Date.now;
  Date.now = () => now() + ms;
}

/**
 * Kills the app, as the phone's system may, just before it writes to its storage for the `writes`th
 * time. With `owner`, the hex digits of a DID, only writes count whose keys contain these digits.
 */
export function stopAtWrite(writes: number, owner = ''): void {
  let left = writes;
  const places: [object | null, string[]][] = [
    [keyValue, ['setItem', 'removeItem']],
    [secureStore, ['setItem', 'removeItem']],
    [getAccountDb(), ['runAsync']],
  ];
  for (const [store, names] of places) {
    for (const name of store ? names : []) {
      const write = Reflect.get(store ?? {}, name);
      Reflect.set(store ?? {}, name, (...args: unknown[]) => {
        if (String(args[0]).includes(owner)) left -= 1;
        if (left === 0) process.kill(process.pid, 'SIGKILL');
        return write.apply(store, args);
      });
    }
  }
}

/** Kills the app as soon as a server has carried out a request to this path that has this text. */
export function stopAtAnswer(path: string, text: string): void {
  const { fetch } = globalThis;
  globalThis.fetch = async (...request) => {
    const answer = await fetch(...request);
    const isMeant = answer.url.endsWith(path) && `${request[1]?.body}`.includes(text);
    if (answer.ok && isMeant) process.kill(process.pid, 'SIGKILL');
    return answer;
  };
}

/** From now on, this phone gives made-up keys to members who ask for those of the group. */
export async function makeUpKeys(groupId: string): Promise<void> {
  const did = (await loadDeviceSession())?.did ?? NOBODY;
  const held = await heldGroupKeys(did, groupId);
  await clearGroupKeyRing(did, groupId);
  const madeUp = held.map(({ epoch }) => ({ epoch, key: new Uint8Array(32).fill(7) }));
  await putGroupKeys(did, groupId, madeUp);
}

const overheard: Uint8Array[] = [];
let tellHeard = () => {};

/** Records what others send to this peer. Resolves when the relay has accepted the subscription. */
export async function overhear(peer: Did): Promise<void> {
  await relayService.ensureWakuConnected();
  wakuTransport.subscribe(subscribeTopic(peer), (payload) => {
    overheard.push(payload);
    tellHeard();
  });
  await wakuTransport.refreshSubscriptions('overhear');
}

/**
 * Resolves when `overhear` has recorded `count` payloads in total. Returns all that it has
 * recorded, without the first `from`.
 */
export async function heard(count: number, from = 0): Promise<Uint8Array[]> {
  while (overheard.length < count) {
    await new Promise<void>((resolve) => {
      tellHeard = resolve;
    });
  }
  return overheard.slice(from);
}

export const publish = (peer: Did, payload: Uint8Array): Promise<void> =>
  wakuTransport.publish(publishTopic(peer), payload);

/** Sends an invitation to a call with whatever content the test gives it. */
export const callWith = relayService.calls.invite;
export const inviteWith = relayService.calls.groupInviteDirect;

/** Gives the app a message of any kind as if the push of a call had brought it. */
export const receivePush = (payload: Uint8Array): Promise<boolean> =>
  relayService.ingestPushedCall(payload, 'ref');

/**
 * Does what a former member still can with old secrets: writes to the group and, in a private
 * group, sends a new key to the members with these public keys.
 */
export async function speakFromOutside(
  groupId: string,
  { keys, identity }: Awaited<ReturnType<typeof groupSecrets>>,
  boxes: Uint8Array[],
): Promise<void> {
  const { epoch: keyEpoch = 0, key = new Uint8Array() } = keys.at(-1) ?? {};
  const session = await loadDeviceSession();
  const now = Date.now();
  const sending = {
    transport: wakuTransport,
    groupId,
    seq: 1000,
    hlc: { l: now, c: 0 },
    timestamp: now,
  };
  if (identity) {
    await publishPrivacyGroupMessage({ ...sending, identity }, { keyEpoch, key }, 'from outside');
    await publishKeyUpdate({ ...sending, identity }, { keyEpoch: keyEpoch + 1, key }, boxes);
  } else if (session) {
    const deviceIdHex = session.deviceId;
    const from = { sender: hexToBytes(didHex(session.did)), deviceId: hexToBytes(deviceIdHex) };
    const head = outgoingHead(groupId, from, sending, { messageType: MSG_TYPE.TEXT });
    const signer = { ...session, deviceIdHex };
    const bundle = buildGroupBundle(signer, groupId, keyEpoch, head, key, 'from outside');
    await publishToGroup(wakuTransport, head, encodeGroupBundle(bundle));
  }
}
