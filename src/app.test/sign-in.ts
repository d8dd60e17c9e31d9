import { expect, vi } from 'vitest';
import type { Did } from '@/lib/did';
import { login, setForegroundChecker, waitForLocalAccountData } from '@/state/chats';

/**
 * Signs in, with the app in the foreground. No server can be reached, so the app's warnings are
 * hidden.
 */
export async function signIn(did: Did): Promise<void> {
  vi.spyOn(console, 'warn').mockReturnValue();
  setForegroundChecker(() => true);
  login('google', did);
  await vi.waitFor(async () => expect(await waitForLocalAccountData(did)).toBe(true));
}
