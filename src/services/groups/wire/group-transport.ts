import {
  openGroupIncoming,
  sealGroupOutgoing,
} from '@/services/groups/normal/normal-group-service';
import { createNormalGroupTransport } from './normal-group-transport';

/**
 * The functions that send and read messages of normal groups. Private groups use those of
 * `privacy-group-transport`.
 */
export const {
  publishGroupMessage,
  publishGroupReaction,
  publishGroupEdit,
  publishGroupRekey,
  publishGroupInvite,
  parseGroupMessage,
} = createNormalGroupTransport({ openGroupIncoming, sealGroupOutgoing });
