import * as chats from '@/state/chats';
import { setGroupAvatar } from '@/state/group-avatars';
import { createGroupForm } from './create-group-form';

export const submitGroupForm = createGroupForm({ chats, setGroupAvatar });
