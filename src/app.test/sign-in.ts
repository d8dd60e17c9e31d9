import { expect, vi } from 'vitest';
import type { Did } from '@/lib/did';
import { login, waitForLocalAccountData } from '@/state/chats';

/** On a phone without a network, about which the app may complain. */
export async function signIn(did: Did): Promise<void> {
  vi.spyOn(console, 'warn').mockReturnValue();
  login('google', did);
  await vi.waitFor(async () => expect(await waitForLocalAccountData(did)).toBe(true));
}
