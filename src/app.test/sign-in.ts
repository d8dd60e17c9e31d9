import { expect, vi } from 'vitest';
import type { Did } from '@/lib/did';
import { login, setForegroundChecker, waitForLocalAccountData } from '@/state/chats';

/** On a phone in somebody's hands, without a network, about which the app may complain. */
export async function signIn(did: Did): Promise<void> {
  vi.spyOn(console, 'warn').mockReturnValue();
  setForegroundChecker(() => true);
  login('google', did);
  await vi.waitFor(async () => expect(await waitForLocalAccountData(did)).toBe(true));
}
