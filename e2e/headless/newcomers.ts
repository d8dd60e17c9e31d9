import { expect } from 'vitest';
import { SLOW } from './callers.ts';
import type { HeadlessPhone } from './start-phone.ts';

/**
 * Waits until the owner of a private group knows all new members. Messages from before that are
 * encrypted with an older key, which the new members never get.
 */
export async function expectKnown(
  owner: HeadlessPhone,
  groupId: string,
  newcomers: number,
): Promise<void> {
  const newest = async () => (await owner.groupSecrets(groupId)).keys.at(-1)?.epoch;
  await expect.poll(newest, SLOW).toBe(newcomers + 1);
}
