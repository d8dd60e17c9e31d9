import { useGroupAvatar } from '@/state/group-avatars';
import { GroupAvatarView, groupColorIndex } from './group-avatar-view';

interface Props {
  groupId: string;
  size?: number;
  isPrivacy?: boolean;
}

export function GroupAvatar({ groupId, size = 40, isPrivacy }: Props) {
  return (
    <GroupAvatarView
      size={size}
      isPrivacy={isPrivacy}
      uri={useGroupAvatar(groupId)}
      colorIndex={groupColorIndex(groupId)}
    />
  );
}
