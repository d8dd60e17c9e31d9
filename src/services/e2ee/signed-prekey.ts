import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { generateDeviceKeys, signPayload } from '@/services/crypto';
import { bytesToB64, u64BE, utf8 } from '@/services/store/bytes';
import type { DeviceSession, PrekeyPair } from './device-record';
import { wireAddress, wireProof } from './device-signer';
import { numberAt, type PrekeyStore, prekeyPair } from './prekey-store';

const MAX_AGE_MS = 7 * 24 * 60 * 60_000;
/** A new device publishes its signed prekey as the first. */
const FIRST_ROTATED_ID = 2;
const MAX_SPARES = 2;

export interface SignedPrekeyPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  storeRotateSPK(did: Did, body: object): Promise<unknown>;
  serverTimeNow(): number;
}

/** Every peer begins with the same signed prekey, so it is exchanged from time to time. */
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

    // From the server's yes on, and even if it is never heard, peers begin with the new key.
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
