import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { sessionOf } from '@/services/contacts/request-parts';
import { did16 } from '@/services/e2ee/device-signer';
import { receivedVersion } from '@/services/store/received-version';
import { postSignedRead, postStore, u64BE, utf8, wireProof } from '@/services/store/signed-request';
import { resolveStoreForDid } from '@/services/store/store-route';
import { wireDid } from '@/services/store/wire-did';

/**
 * Settings that all devices of an account share. Those named `notify` aren't encrypted, because the
 * store must know which pushes to send.
 */
export interface AccountSettings {
  /** Encrypted for the account's devices, in base64. Empty if there are no settings. */
  settingsEnc: string;
  notifyOn: boolean;
  notifyDm?: boolean;
  notifyGroup?: boolean;
  notifyCall?: boolean;
  version: number;
  updatedAt: number;
}

const STALE = ['ERR_STALE_SESSION', 'Account settings session changed'] as const;

type WireSettings = Partial<
  Omit<AccountSettings, 'version' | 'updatedAt'> & Record<'version' | 'updatedAt', string>
>;

type Found = { found: true; settings: AccountSettings } | { found: false; settings: null };

export async function getAppSettings(did?: Did): Promise<Found> {
  const session = await sessionOf(did, ...STALE);
  const { found, settings } = await postSignedRead<{ found: boolean; settings: WireSettings }>(
    'settings.get',
    await resolveStoreForDid(session.did),
    '/v1/settings/get',
    () => {
      const now = serverTimeNow();
      const signed = [utf8('quenda:settings-get:v1'), did16(session.did), u64BE(now)];
      return { ownerDid: wireDid(session.did), ...wireProof(session, now, ...signed) };
    },
  );
  if (!found || !settings) return { found: false, settings: null };
  const { settingsEnc = '', notifyOn = false, updatedAt = 0 } = settings;
  const version = receivedVersion(settings.version);
  const numbers = { version, updatedAt: Number(updatedAt) };
  return { found, settings: { ...settings, settingsEnc, notifyOn, ...numbers } };
}

export async function putAppSettings(
  { settingsEnc, notifyOn, notifyDm, notifyGroup, notifyCall, version }: AccountSettings,
  did?: Did,
): Promise<{ version: number }> {
  const session = await sessionOf(did, ...STALE);
  const store = await resolveStoreForDid(session.did);
  const now = serverTimeNow();
  const plain = { notifyOn, notifyDm, notifyGroup, notifyCall };
  const signed = [utf8('quenda:settings-put:v1'), did16(session.did), u64BE(version), u64BE(now)];
  const reply = await postStore<{ version: string }>('settings.put', store, '/v1/settings/put', {
    ownerDid: wireDid(session.did),
    settings: {
      ...(settingsEnc && { settingsEnc }),
      ...plain,
      version: `${version}`,
      updatedAt: `${now}`,
    },
    ...wireProof(session, now, ...signed),
  });
  return { version: Number(reply.version ?? version) };
}
