import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { BuildSettings } from '@/core/build-settings';
import type { Did } from '@/lib/did';
import { nodeFolder } from '@/platform/storage/node-folder';

/**
 * Wraps each request and each access to the phone's key-value stores, so that a test can make them
 * fail or switch the phone off at that moment.
 */
type Border = <T>(work: () => Promise<T>) => Promise<T>;

/** Creates the storage folder of a simulated phone. It is deleted when the process ends. */
export const newPhone = () => mkdtempSync(join(nodeFolder('phones'), 'phone-'));

export type Phone = Awaited<ReturnType<typeof startPhone>>;

/** Starts the app's services on a phone as a new process would, with nothing in memory. */
export async function startPhone(
  config: BuildSettings,
  folder = newPhone(),
  border: Border = (work) => work(),
) {
  vi.resetModules();
  vi.stubEnv('MESSENGER_DATA', folder);
  vi.stubGlobal('messengerConfig', config);
  vi.stubGlobal('fetch', (...request: Parameters<typeof fetch>) => border(() => ask(...request)));
  const { keyValue } = await import('@/platform/storage/key-value');
  const { secureStore } = await import('@/platform/storage/secure-store');
  guard(keyValue, border);
  if (secureStore) guard(secureStore, border);
  const identity = await import('@/services/identity');
  const devices = await import('@/services/e2ee/device-session');
  const { signInWith } = await import('./app-sign-in.ts');
  const signIn = (address: string) => signInWith('google', address);
  /** What the user was asked before a new identity replaced an older one. */
  const questions: string[] = [];
  return {
    folder,
    identity,
    devices,
    store: await import('@/services/store/account-calls'),
    signIn,
    questions,

    /**
     * Does what the screens do when somebody signs in: recovers their identity, or creates one. If
     * that would replace an older one, the user agrees.
     */
    async enter(address: string): Promise<Did> {
      const credential = await signIn(address);
      const found = await identity.recoverOidcSession(...credential);
      if (!found || typeof found === 'string') {
        if (found) questions.push(found);
        return (await identity.registerWithZkProof(...credential)).did;
      }
      await devices.saveDeviceSession(found.session, { strict: true });
      return found.did;
    },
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
