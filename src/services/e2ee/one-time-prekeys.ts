import { hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { generateDeviceKeys } from '@/services/crypto';
import { hexToB64, u64BE, utf8 } from '@/services/store/bytes';
import type { DeviceSession } from './device-record';
import { did16, wireAddress, wireProof } from './device-signer';
import { numberAt, type PrekeyStore, prekeyPair } from './prekey-store';

const TOP_UP_INTERVAL_MS = 12 * 60 * 60_000;
/**
 * The pause before more prekeys are uploaded while the server still has plenty. This device keeps
 * the private key of each prekey for ever, even after its use, so every upload makes its stored
 * record grow.
 */
const REST_MS = 7 * 24 * 60 * 60_000;
const BATCH = 5;
/** How many prekeys the server should have in stock. */
const TARGET = 20;

export interface OneTimePrekeyPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
  storeReplenishOPK(did: Did, body: object): Promise<{ opkTotal?: number }>;
  storeReplaceOPK(did: Did, body: object): Promise<{ opkTotal?: number }>;
  serverTimeNow(): number;
}

/** A prekey as it is sent to the server. `pub` is hexadecimal. */
interface PublishedPrekey {
  id: number;
  pub: string;
}

/**
 * Refills the server's stock of one-time prekeys. Each is used up by one peer who starts a session
 * with this device.
 */
export function createOneTimePrekeys(
  ports: OneTimePrekeyPorts,
  { inTurn, storedVersion, changePrekeys, loadDeviceSession }: PrekeyStore,
) {
  async function addOpks(stored: DeviceSession, count: number): Promise<PublishedPrekey[]> {
    const fresh = generateDeviceKeys(count).opks.map(prekeyPair);
    const nextKey = `opk.nextid.v1.${stored.deviceId}`;
    const firstId = (await numberAt(ports, nextKey)) ?? stored.opks.length + 1;
    await ports.kvSet(nextKey, firstId + count);
    await changePrekeys(stored, ({ opks }) => ({ opks: [...opks, ...fresh] }));
    return fresh.map(({ pub }, index) => ({ id: firstId + index, pub }));
  }

  const replenishOpks = (session: DeviceSession, count = BATCH): Promise<number> =>
    inTurn(async () => {
      const stored = await storedVersion(session);
      const added = await addOpks(stored, count);
      const now = ports.serverTimeNow();
      const { opkTotal } = await ports.storeReplenishOPK(stored.did, {
        ...wireAddress(stored),
        oneTimePrekeys: added.map(asWire),
        ...wireProof(stored, now, utf8('quenda:opk:v1'), u64BE(now), ...added.map(pubBytes)),
      });
      return opkTotal ?? 0;
    });

  async function topUp(session: DeviceSession): Promise<void> {
    const lastKey = `opk.lasttopup.v1.${session.deviceId}`;
    const now = ports.serverTimeNow();
    if (now - ((await numberAt(ports, lastKey)) ?? 0) < TOP_UP_INTERVAL_MS) return;
    await ports.kvSet(lastKey, now);

    // 0 means that the server didn't tell how many prekeys it holds. That counts as enough.
    const isShort = (held: number) => held > 0 && held < TARGET;
    let total = await replenishOpks(session, 1);
    if (isShort(total)) {
      const active = await loadDeviceSession().catch(() => null);
      if (active?.deviceId === session.deviceId) {
        total = await replenishOpks(active, TARGET - total);
      }
    }
    if (isShort(total)) {
      await ports.kvSet(lastKey, 0);
      console.warn(`[device] OPK 补后仍只有 ${total} 个(目标 ${TARGET}),下次启动继续补`);
    } else {
      if (total >= 2 * TARGET) await ports.kvSet(lastKey, now + REST_MS - TOP_UP_INTERVAL_MS);
      console.log(`[device] OPK 已补充,store 侧现有 ${total} 个`);
    }
  }

  /**
   * Returns the prekeys that replace those on the server. If an earlier upload may have failed,
   * these are the same keys as then.
   */
  async function replacementBatch(stored: DeviceSession, key: string): Promise<PublishedPrekey[]> {
    const own = new Set(stored.opks.map(({ pub }) => pub));
    const pending = (await ports.kvGet(key)) as PublishedPrekey[] | null;
    if (pending?.length && pending.every(({ pub }) => own.has(pub))) return pending;
    const batch = await addOpks(stored, TARGET);
    await ports.kvSet(key, batch);
    return batch;
  }

  async function replaceOpks(session: DeviceSession): Promise<void> {
    const doneKey = `opk.replaced.v1.${session.deviceId}`;
    const pendingKey = `opk.replace.pending.v1.${session.deviceId}`;
    if ((await ports.kvGet(doneKey)) === true) return;

    const stored = await storedVersion(session);
    const batch = await replacementBatch(stored, pendingKey);
    const now = ports.serverTimeNow();
    const device = [did16(stored.did), hexToBytes(stored.deviceId)];
    const signed = [utf8('quenda:opk-replace:v1'), ...device, u64BE(now), ...batch.map(pubBytes)];
    const { opkTotal } = await ports.storeReplaceOPK(stored.did, {
      ...wireAddress(stored),
      oneTimePrekeys: batch.map(asWire),
      ...wireProof(stored, now, ...signed),
    });
    await ports.kvSet(doneKey, true);
    await ports.kvRemove(pendingKey);
    console.log(`[device] OPK 已整批替换,store 侧现有 ${opkTotal ?? '?'} 个`);
  }

  return {
    replenishOpks,

    topUpOpksIfNeeded: (session: DeviceSession): Promise<void> =>
      topUp(session).catch(logFailure('[device] 主动补 OPK 失败(下次启动再试):')),

    /**
     * Replaces all one-time prekeys on the server. Done once for each device, and repeated at each
     * start until it has succeeded.
     */
    replaceOpksOnce: (session: DeviceSession): Promise<void> =>
      inTurn(() => replaceOpks(session)).catch((error) =>
        console.warn('[device] OPK 整批替换失败(下次启动再试):', error?.status, error?.message),
      ),
  };
}

const asWire = ({ id, pub }: PublishedPrekey) => ({ id, pub: hexToB64(pub) });

const pubBytes = ({ pub }: PublishedPrekey): Uint8Array => hexToBytes(pub);
