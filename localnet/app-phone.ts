import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { BuildSettings } from '@/core/build-settings';
import { nodeFolder } from '@/platform/node-folder';
import type { LocalNetwork } from './network.ts';
import { typeAddress } from './test-phone.ts';

export const ISSUER = 'https://accounts.google.com';

/** What a process does beyond itself: its requests, and what it reads and writes on the phone. */
type Border = <T>(work: () => Promise<T>) => Promise<T>;

/** Where a phone keeps everything. It goes with the process. */
export const newPhone = () => mkdtempSync(join(nodeFolder('phones'), 'phone-'));

export type Phone = Awaited<ReturnType<typeof startPhone>>;

/** Starts the app's services on a phone, as a new process would: nothing of an earlier one is left. */
export async function startPhone(
  config: BuildSettings,
  folder = newPhone(),
  border: Border = (work) => work(),
) {
  vi.resetModules();
  vi.stubEnv('MESSENGER_DATA', folder);
  vi.stubGlobal('messengerConfig', config);
  vi.stubGlobal('fetch', (...request: Parameters<typeof fetch>) => border(() => ask(...request)));
  const { keyValue } = await import('@/platform/key-value');
  const { secureStore } = await import('@/platform/secure-store');
  guard(keyValue, border);
  if (secureStore) guard(secureStore, border);
  return {
    folder,
    identity: await import('@/services/identity'),
    devices: await import('@/services/e2ee/device-session'),
    store: await import('@/services/store/account-calls'),
  };
}

const ask = globalThis.fetch;

function guard(store: object, border: Border): void {
  for (const [name, call] of Object.entries(store)) {
    Object.assign(store, {
      [name]: (...args: unknown[]) => border(async () => call.apply(store, args)),
    });
  }
}

/** Signs in on Google's page. Gives what every call of the identity service wants to know of it. */
export async function signInWithGoogle(
  { config }: LocalNetwork,
  { identity }: Phone,
  address: string,
) {
  const material = identity.prepareZkMaterial();
  const page = new URL(config.GOOGLE_AUTHORIZE_URL);
  page.search = String(
    new URLSearchParams({
      client_id: config.GOOGLE_OIDC_CLIENT_IDS.web,
      redirect_uri: 'http://app.example/oauthredirect',
      response_type: 'id_token',
      nonce: material.nonce,
    }),
  );
  const back = await typeAddress(page, address);
  const idToken = new URLSearchParams(back.hash.slice(1)).get('id_token') ?? '';
  return [material, idToken, 'google', ISSUER] as const;
}
