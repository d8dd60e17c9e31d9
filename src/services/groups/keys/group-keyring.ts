import { secretStore } from '@/services/groups/secret-store';
import { createGroupKeyring } from './create-group-keyring';
import { readFormerVotes, removeFormerVotes } from './former-votes';

export type { GroupKeyRing } from './create-group-keyring';

export const {
  readKnownKeys,
  loadKnownKeys,
  changeKnownKeys,
  loadGroupKeyRing,
  saveGroupKeyRing,
  putGroupKeys,
  putGroupKey,
  subscribeReplacedKeys,
  heldGroupKeys,
  getGroupKey,
  currentGroupKey,
  pruneGroupKeyRing,
  clearGroupKeyRing,
} = createGroupKeyring(secretStore, { read: readFormerVotes, remove: removeFormerVotes });
