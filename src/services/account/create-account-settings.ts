import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { openRemark, sealRemark } from '@/services/crypto/remark';
import { isStaleVersion, logRefusal } from '@/services/http/refusals';
import { b64ToHex, hexToB64 } from '@/services/store/bytes';
import type * as requests from './account-settings-requests';
import type { AccountSettings } from './account-settings-requests';

const SEAL_CONTEXT = 'quenda:settings:v1';

const NO_SETTINGS: AccountSettings = { settingsEnc: '', notifyOn: true, version: 0, updatedAt: 0 };

/** What only the account's devices can read. Whoever changes it keeps members that it doesn't know. */
export type SettingsBlob = Record<string, unknown>;

interface AccountSettingsPorts extends Pick<typeof requests, 'getAppSettings' | 'putAppSettings'> {
  loadRemarkPdk(did: Did): Promise<Uint8Array | null>;
}

export interface SettingsState {
  wire: AccountSettings;
  /** Null: there is one, but it can't be opened here. */
  blob: SettingsBlob | null;
  /** Whether a new blob may take the place of the old one. */
  canEncrypt: boolean;
}

interface SettingsChange {
  blob?: SettingsBlob;
  plaintext?: Partial<Omit<AccountSettings, 'settingsEnc' | 'version' | 'updatedAt'>>;
}

/** Settings that all devices of an account share through its store. */
export function createAccountSettings(ports: AccountSettingsPorts) {
  const inTurn = createKeyedQueue();

  async function read(did: Did): Promise<SettingsState & { key: Uint8Array | null }> {
    const wire = (await ports.getAppSettings(did)).settings ?? NO_SETTINGS;
    const warn = logFailure('[account-settings] encryption key unavailable', { did });
    const key = (await ports.loadRemarkPdk(did).catch(warn)) ?? null;
    const blob = wire.settingsEnc ? key && openSettingsBlob(key, wire.settingsEnc) : {};
    return { wire, blob, canEncrypt: key !== null && blob !== null, key };
  }

  async function update(
    did: Did,
    updater: (state: SettingsState) => SettingsChange | undefined,
    checkActive: () => void,
  ): Promise<SettingsState> {
    checkActive();
    const { key, ...state } = await read(did);
    checkActive();
    const change = updater(state);
    if (!change) return state;

    const { wire, canEncrypt } = state;
    if (change.blob && !(key && canEncrypt)) {
      throw new Error('Account settings encryption key unavailable or ciphertext unreadable');
    }
    const written = {
      ...wire,
      ...change.plaintext,
      settingsEnc: change.blob && key ? sealSettingsBlob(key, change.blob) : wire.settingsEnc,
      version: wire.version + 1,
    };
    checkActive();
    await ports.putAppSettings(written, did);
    checkActive();
    return { wire: written, blob: change.blob ?? state.blob, canEncrypt };
  }

  return {
    async readAccountSettings(did: Did): Promise<SettingsState> {
      const { key: _key, ...state } = await read(did);
      return state;
    },

    /**
     * Changes what the updater is shown; when it gives nothing, nothing is written. It runs again
     * if another device was quicker.
     */
    updateAccountSettings(
      did: Did,
      updater: (state: SettingsState) => SettingsChange | undefined,
      isActive: () => boolean = () => true,
    ): Promise<SettingsState> {
      const checkActive = () => {
        if (!isActive()) {
          throw new Error('Account settings operation cancelled: identity changed');
        }
      };
      return inTurn(bodyOf(did), () =>
        update(did, updater, checkActive).catch((error) => {
          if (!isStaleVersion(error)) throw error;
          logRefusal('[account-settings] version conflict; reloading', { did })(error);
          return update(did, updater, checkActive);
        }),
      );
    },
  };
}

export const sealSettingsBlob = (key: Uint8Array, blob: SettingsBlob): string =>
  hexToB64(sealRemark(key, JSON.stringify(blob), SEAL_CONTEXT));

/** Null for whatever is no blob that was sealed with this key. */
export function openSettingsBlob(key: Uint8Array, sealed: string): SettingsBlob | null {
  try {
    const blob: unknown = JSON.parse(openRemark(key, b64ToHex(sealed), SEAL_CONTEXT));
    const isBlob = typeof blob === 'object' && blob !== null && !Array.isArray(blob);
    return isBlob ? (blob as SettingsBlob) : null;
  } catch {
    return null;
  }
}
