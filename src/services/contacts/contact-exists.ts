import type { Did } from '@/lib/did';
import { storeExists } from '@/services/store/account-calls';

export { sortByLastSeen } from '@/lib/last-seen-order';

/** Whether anybody has this identity. Fails when the store can't be asked. */
export const contactExists = async (did: Did): Promise<boolean> => (await storeExists(did)).exists;
