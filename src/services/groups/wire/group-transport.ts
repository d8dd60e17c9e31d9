import {
  openGroupIncoming,
  sealGroupOutgoing,
} from '@/services/groups/normal/normal-group-service';
import { createNormalGroupTransport } from './normal-group-transport';

/** Of normal groups. Private ones need no instance: see `privacy-group-transport`. */
export const {
  publishGroupMessage,
  publishGroupReaction,
  publishGroupEdit,
  publishGroupRekey,
  publishGroupInvite,
  parseGroupMessage,
} = createNormalGroupTransport({ openGroupIncoming, sealGroupOutgoing });
