import type { ViewStyle } from 'react-native';
import {
  IconConfMenuMessage20,
  IconConfMenuMute20,
  IconConfMenuRemove20,
} from '@/components/icons';
import { ConfColors } from '@/theme/call-design';
import { ConferenceActionMenu } from './conference-action-menu';
import type { MemberChoice } from './hooks/use-conference-members';

interface Props {
  visible: boolean;
  /** Whether this user is the meeting's host. */
  isHost: boolean;
  /**
   * Whether the member is muted: for everybody if this user is the host, otherwise only for this
   * user.
   */
  muted: boolean;
  onSelect: (choice: MemberChoice) => void;
  onDismiss: () => void;
  anchor?: ViewStyle;
  scrim?: boolean;
}

export function ConferenceMemberMenu({ isHost, muted, onSelect, ...menu }: Props) {
  const items = [
    {
      key: 'message',
      label: '发送消息',
      icon: <IconConfMenuMessage20 color={ConfColors.text} />,
      onPress: () => onSelect('message'),
    },
    {
      key: 'mute',
      label: muted ? '取消静音' : '静音',
      icon: <IconConfMenuMute20 color={ConfColors.text} />,
      onPress: () => onSelect('mute'),
    },
    {
      key: 'remove',
      label: '移除',
      icon: <IconConfMenuRemove20 color={ConfColors.leave} />,
      danger: true,
      onPress: () => onSelect('remove'),
    },
  ];
  return <ConferenceActionMenu {...menu} items={isHost ? items : items.slice(0, 2)} radius={30} />;
}
