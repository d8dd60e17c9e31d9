import { type BackupGating, type BackupRequest, storesOf } from '@/services/store/backup-calls';
import { b64ToBytes, bytesToB64 } from '@/services/store/bytes';
import { postStore } from '@/services/store/signed-request';

/** The hint for a two-step password. It is stored next to the backup. */
export interface PasswordHintRecord {
  /** The encrypted hint. Empty if there is none. */
  hintEnc: Uint8Array;
  enabled: boolean;
}

interface WireHint {
  hintEnc?: string;
  enabled?: boolean;
}

/**
 * Stores the encrypted hint for a two-step password. `index` is the name, in base64, of the backup
 * that the password protects.
 */
export async function putPasswordHint(
  index: string,
  { hintEnc, enabled }: PasswordHintRecord,
  gating: BackupGating,
): Promise<{ storedAt: number }> {
  const request = { index, gating };
  const [first = '', ...others] = await storesOf(request);
  const hint = { hintEnc: bytesToB64(hintEnc), enabled };
  let storedAt = await put(first, request, hint);
  for (const store of others) {
    if (enabled) {
      // Removes older copies of the hint from the other stores. They would be found if the store
      // that is responsible for the hint lost it. `postStore` logs failures.
      await put(store, request, { hintEnc: '', enabled: false }).catch(() => {});
    } else {
      storedAt = (await put(store, request, hint)) || storedAt;
    }
  }
  return { storedAt };
}

async function put(store: string, request: BackupRequest, hint: WireHint): Promise<number> {
  const { storedAt } = await postStore<{ storedAt: string | number }>(
    'pwhint.put',
    store,
    '/v1/pwhint/put',
    { ...request, hint },
  );
  return Number(storedAt ?? 0);
}

export async function getPasswordHint(
  index: string,
  gating: BackupGating,
): Promise<{ hintEnc: Uint8Array | null; enabled: boolean; found: boolean }> {
  const request = { index, gating };
  for (const store of await storesOf(request)) {
    const { found, hint } = await postStore<{ found: boolean; hint: WireHint }>(
      'pwhint.get',
      store,
      '/v1/pwhint/get',
      request,
    );
    if (found === true && hint) {
      return {
        hintEnc: hint.hintEnc ? b64ToBytes(hint.hintEnc) : null,
        enabled: hint.enabled === true,
        found: true,
      };
    }
  }
  return { hintEnc: null, enabled: false, found: false };
}
