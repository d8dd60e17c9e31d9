import { router } from 'expo-router';
import {
  IconGroupBadge12,
  IconGroupDesc17,
  IconMediaGrid22,
  IconMegaphone22,
  IconMemberAdd16,
  IconQrcode24,
} from '@/components/icons';
import { SettingsCard } from '@/components/ui/settings-card';
import {
  type GroupInfoRowKey,
  groupCapabilities,
  groupInfoRows,
} from '@/lib/groups/group-info-rules';
import type { Conversation } from '@/services/chat/chat-records';
import { UNKNOWN_ANNOUNCEMENT } from '@/services/groups/announcements/create-announcement-state';
import { GroupInfoRow } from './group-info-row';
import { useAnnouncement } from './hooks/use-announcement';
import type { Group } from './hooks/use-group';
import { useGroupNote } from './hooks/use-group-note';

interface Props {
  conversation: Conversation;
  group: Group;
  /** The number of members as a translated text. */
  members: string;
}

/** The rows for a group's members, invitation, media, note and announcement. */
export function GroupInfoCard({ conversation: { id, kind }, group, members }: Props) {
  const { groupId, isMember, isOwner } = group;
  const rows = groupInfoRows(kind, group);
  const note = useGroupNote(groupId);
  const announcement = useAnnouncement(groupId);
  const hasNoAnnouncement = announcement !== UNKNOWN_ANNOUNCEMENT && !announcement.hasEnc;

  const open =
    (pathname: string, params: Record<string, string> = { id }) =>
    () =>
      router.push({ pathname, params });

  function rowOf(row: GroupInfoRowKey) {
    switch (row) {
      case 'members':
        return {
          ...{ Icon: IconGroupBadge12, label: members },
          onPress: groupCapabilities(kind).memberList ? open('/group-members') : undefined,
        };
      case 'addMember':
        return {
          ...{ Icon: IconMemberAdd16, label: '添加成员' },
          onPress: open('/group-new', { addTo: id }),
        };
      case 'inviteLink':
        return { Icon: IconQrcode24, label: '邀请链接', onPress: open('/group-invite') };
      case 'media':
        return {
          ...{ Icon: IconMediaGrid22, label: '媒体文件' },
          onPress: open('/media-hub', { convId: id }),
        };
      case 'desc':
        return {
          ...{ Icon: IconGroupDesc17, label: '群描述', isSubRaw: !!note },
          sub: note || (isMember ? '未设置，点击添加' : '未设置'),
          onPress: isMember ? open('/group-note') : undefined,
        };
      case 'announce':
        return {
          ...{ Icon: IconMegaphone22, label: '群公告' },
          sub: isOwner && hasNoAnnouncement ? '未设置，点击添加' : undefined,
          onPress: open('/group-announcement'),
        };
    }
  }

  return (
    <SettingsCard>
      {rows.map((row, index) => (
        <GroupInfoRow key={row} {...rowOf(row)} isLast={index === rows.length - 1} />
      ))}
    </SettingsCard>
  );
}
