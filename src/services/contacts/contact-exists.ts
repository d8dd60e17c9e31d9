import type { Did } from '@/lib/did';
import { storeExists } from '@/services/store/account-calls';

export { sortByLastSeen } from '@/lib/last-seen-order';

/** Whether an identity with this DID exists. Rejects if the store can't be reached. */
export const contactExists = async (did: Did): Promise<boolean> => (await storeExists(did)).exists;
