import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { generateDeviceKeys, signPayload } from '@/services/crypto';
import { bytesToB64, u64BE, utf8 } from '@/services/store/bytes';
import type { DeviceSession, PrekeyPair } from './device-record';
import { wireAddress, wireProof } from './device-signer';
import { numberAt, type PrekeyStore, prekeyPair } from './prekey-store';

const MAX_AGE_MS = 7 * 24 * 60 * 60_000;
/**
 * The id of the first signed prekey that replaces another one. A new device publishes its own with
 * the id 1.
 */
const FIRST_ROTATED_ID = 2;
const MAX_SPARES = 2;

export interface SignedPrekeyPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  storeRotateSPK(did: Did, body: object): Promise<unknown>;
  serverTimeNow(): number;
}

/**
 * Replaces the signed prekey when the user signs in and it is at least a week old, because all
 * peers use the same one.
 */
export function createSignedPrekey(
  ports: SignedPrekeyPorts,
  { inTurn, storedVersion, changePrekeys }: PrekeyStore,
) {
  async function rotate(session: DeviceSession): Promise<void> {
    const stored = await storedVersion(session);
    const { spk } = generateDeviceKeys(0);
    const identityKey = {
      secretKey: hexToBytes(stored.ikSk),
      publicKey: hexToBytes(stored.ikPub),
    };
    const signature = signPayload(identityKey, spk.publicKey);
    const nextKey = `spk.nextid.v1.${stored.deviceId}`;
    const id = (await numberAt(ports, nextKey)) ?? FIRST_ROTATED_ID;
    await ports.kvSet(nextKey, id + 1);

    // The new key is saved before the upload. As soon as the server has accepted it, peers use it,
    // even if the answer doesn't arrive here.
    const fresh = prekeyPair(spk);
    await changePrekeys(stored, ({ spareSpks }) => ({ spareSpks: withSpare(fresh, spareSpks) }));
    const now = ports.serverTimeNow();
    await ports.storeRotateSPK(stored.did, {
      ...wireAddress(stored),
      signedPrekey: { id, pub: bytesToB64(spk.publicKey), sig: bytesToB64(signature) },
      ...wireProof(stored, now, utf8('quenda:spk-rotate:v1'), u64BE(now), spk.publicKey),
    });
    await changePrekeys(stored, ({ spkSk, spkPub, spareSpks = [] }) => ({
      spkSk: fresh.sk,
      spkPub: fresh.pub,
      spkSig: bytesToHex(signature),
      spareSpks: withSpare(
        { sk: spkSk, pub: spkPub },
        spareSpks.filter(({ pub }) => pub !== fresh.pub),
      ),
    }));
    await ports.kvSet(`spk.lastrotate.v1.${stored.deviceId}`, now);
  }

  const rotateSpk = (session: DeviceSession): Promise<void> => inTurn(() => rotate(session));

  async function rotateWhenDue(session: DeviceSession): Promise<void> {
    const lastKey = `spk.lastrotate.v1.${session.deviceId}`;
    const last = await numberAt(ports, lastKey);
    const now = ports.serverTimeNow();
    if (last === undefined) await ports.kvSet(lastKey, now);
    else if (now - last >= MAX_AGE_MS) await rotateSpk(session);
  }

  return {
    rotateSpk,

    maybeRotateSpk: (session: DeviceSession): Promise<void> =>
      rotateWhenDue(session).catch(logFailure('[device] SPK 轮换失败(忽略):')),
  };
}

const withSpare = (newest: PrekeyPair, others: PrekeyPair[] = []): PrekeyPair[] =>
  [newest, ...others].slice(0, MAX_SPARES);
