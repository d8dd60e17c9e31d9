import { secretStore } from '@/services/groups/secret-store';
import { createGroupKeyring } from './create-group-keyring';

export { GroupKeyConflictError, type GroupKeyRing } from './create-group-keyring';

export const {
  readGroupKeyRing,
  loadGroupKeyRing,
  saveGroupKeyRing,
  putGroupKeys,
  putGroupKey,
  replaceGroupKey,
  subscribeReplacedKeys,
  heldGroupKeys,
  getGroupKey,
  currentGroupKey,
  pruneGroupKeyRing,
  clearGroupKeyRing,
} = createGroupKeyring(secretStore);
