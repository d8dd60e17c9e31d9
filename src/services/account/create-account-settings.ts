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

/**
 * Settings that only the account's devices can decrypt. Keep unknown fields when changing them,
 * because newer versions of the app may need them.
 */
export type SettingsBlob = Record<string, unknown>;

interface AccountSettingsPorts extends Pick<typeof requests, 'getAppSettings' | 'putAppSettings'> {
  loadRemarkPdk(did: Did): Promise<Uint8Array | null>;
}

export interface SettingsState {
  wire: AccountSettings;
  /** Null if the settings exist but can't be decrypted on this device. */
  blob: SettingsBlob | null;
  /** Whether this device can read the settings and encrypt new ones. */
  canEncrypt: boolean;
}

interface SettingsChange {
  blob?: SettingsBlob;
  plaintext?: Partial<Omit<AccountSettings, 'settingsEnc' | 'version' | 'updatedAt'>>;
}

/** Reads and changes the settings that all devices of an account share through the store. */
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
     * Passes the current settings to `updater` and saves its result. Saves nothing if the result is
     * undefined. If another device has changed the settings in the meantime, `updater` is called
     * again.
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

/** Returns null if the text can't be decrypted with this key. */
export function openSettingsBlob(key: Uint8Array, sealed: string): SettingsBlob | null {
  try {
    const blob: unknown = JSON.parse(openRemark(key, b64ToHex(sealed), SEAL_CONTEXT));
    const isBlob = typeof blob === 'object' && blob !== null && !Array.isArray(blob);
    return isBlob ? (blob as SettingsBlob) : null;
  } catch {
    return null;
  }
}
