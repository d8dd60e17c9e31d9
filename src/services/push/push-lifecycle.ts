import type { Did } from '@/lib/did';

// Pushes are not available yet, so no server knows this phone, and there is nothing to take back.

export const bindPushAccount = async (_did: Did): Promise<void> => {};
export const unbindPushAccount = async (_did: Did): Promise<'done' | 'retry'> => 'done';
