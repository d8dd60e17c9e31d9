import {
  openGroupIncoming,
  sealGroupOutgoing,
} from '@/services/groups/normal/normal-group-service';
import { createNormalGroupTransport } from './normal-group-transport';

/** For normal groups. Private groups use the functions of `privacy-group-transport`. */
export const {
  publishGroupMessage,
  publishGroupReaction,
  publishGroupEdit,
  publishGroupRekey,
  publishGroupInvite,
  parseGroupMessage,
} = createNormalGroupTransport({ openGroupIncoming, sealGroupOutgoing });
