import '@/core/app-core';
import { coreConfig } from '@/core/runtime';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { b64ToHex } from './bytes';
import { postProto } from './post-proto';
import { resolveStoreForBackupIndex } from './store-route';

/** The parts of a backup, in base64. The phone has encrypted them, so the store can't read them. */
export interface BackupBlobs {
  encBlob: string;
  encSalt: string;
}

/** Proves that the caller has the sign-in or wallet to which a backup belongs. */
export type BackupGating =
  | {
      oidc: {
        idToken: string;
        ephPk: string;
        maxEpoch: number;
        randomness: string;
        sigEph: string;
      };
    }
  | {
      wallet: {
        address: string;
        challenge: string;
        sigWallet: string;
        ephPk: string;
        sigEph: string;
        maxEpoch: string;
        randomness: string;
      };
    };

/**
 * `index` is the backup's name in base64. It is derived from the user's Google or Apple account, or
 * from their wallet.
 */
export interface BackupRequest {
  index: string;
  gating: BackupGating;
}

export async function storePutBackup(
  _did: Did,
  body: BackupRequest & { blobs: BackupBlobs },
): Promise<object> {
  return postProto(await storeOf(body), '/v1/backup/put', body);
}

/**
 * Replaces the backup in the store that is responsible for it, and old copies in other stores,
 * which could still be decrypted without the new password. Doesn't fail if such a copy can't be
 * replaced. `reading` proves that the caller may read the backups.
 */
export async function storeRenewBackup(
  body: BackupRequest & { blobs: BackupBlobs },
  reading: BackupGating,
): Promise<void> {
  const [own = '', ...others] = await storesOf(body);
  await postProto(own, '/v1/backup/put', body);
  for (const store of others) {
    await renewCopy(store, body, reading).catch(
      logFailure(`[store] An older backup may be left at ${store}:`),
    );
  }
}

async function renewCopy(store: string, body: BackupRequest, gating: BackupGating): Promise<void> {
  const older = { index: body.index, gating };
  const { found } = await postProto<{ found: boolean }>(store, '/v1/backup/get', older);
  if (found) await postProto(store, '/v1/backup/put', body);
}

/**
 * Requests the backup from the store that is responsible for it. If that one has none, this also
 * looks in the two stores from the app's settings, where older backups may be.
 */
export async function storeGetBackup(body: BackupRequest): Promise<BackupBlobs | undefined> {
  for (const store of await storesOf(body)) {
    const reply = await postProto<{ found: boolean; blobs: BackupBlobs }>(
      store,
      '/v1/backup/get',
      body,
    );
    if (reply.found === true && reply.blobs) return reply.blobs;
  }
  return undefined;
}

/** Deletes the backup in all stores. Returns whether there was one. */
export async function storeDeleteBackup(body: BackupRequest): Promise<boolean> {
  let isDeleted = false;
  for (const store of await storesOf(body)) {
    const reply = await postProto<{ deleted: boolean }>(store, '/v1/backup/delete', body);
    isDeleted ||= reply.deleted === true;
  }
  return isDeleted;
}

const storeOf = ({ index }: BackupRequest): Promise<string> =>
  resolveStoreForBackupIndex(b64ToHex(index ?? ''));

/**
 * All stores where a backup may be. The first is the one that the relays name for it, or a
 * configured one if they name none.
 */
export async function storesOf(body: BackupRequest): Promise<Set<string>> {
  const { storeSwarm0Url, storeSwarm1Url } = coreConfig();
  const configured = [storeSwarm0Url, storeSwarm1Url].filter(Boolean);
  return new Set([await storeOf(body), ...configured]);
}
