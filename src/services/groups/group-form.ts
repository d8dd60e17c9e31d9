import { uploadAvatar } from '@/services/avatar/avatar-media';
import { relayService } from '@/services/relay/relay-service';
import * as chats from '@/state/chats';
import { setGroupAvatar } from '@/state/group-avatars';
import { createGroupForm } from './create-group-form';
import { createGroup } from './normal/normal-group-service';
import { createPrivacyGroup } from './privacy/privacy-group-service';

export const submitGroupForm = createGroupForm({
  groups: { createGroup, createPrivacyGroup },
  chats,
  avatars: { uploadAvatar, setGroupAvatar },
  relay: relayService,
});
