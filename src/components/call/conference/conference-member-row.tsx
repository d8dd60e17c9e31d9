import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { IconCallMicOff30, IconCallMicOn30 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { usePersonAvatar } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { MenuArea } from '@/platform/views/menu-area';
import { Pressable } from '@/platform/views/pressable';
import type { ConferenceMember } from '@/services/conference/conference-store';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { FontFamily, S } from '@/theme/tokens';

interface Props {
  member: ConferenceMember;
  onPress?: () => void;
  onLongPress?: () => void;
  /** If this is missing, the microphone's icon can't be pressed. */
  onToggleMic?: () => void;
  highlighted?: boolean;
}

export function ConferenceMemberRow({
  member,
  onPress,
  onLongPress,
  onToggleMic,
  highlighted = false,
}: Props) {
  const t = useT();
  const { profileDid, name, isSelf, speaking, reconnecting, mutedByHost } = member;
  // The picture isn't fetched here, because the meeting's screen fetches the profiles of all
  // members together.
  const avatar = usePersonAvatar(profileDid, { fetchPeer: false });
  const status = statusOf(member);
  const isMicOn = member.micOn && !mutedByHost;
  const Mic = isMicOn ? IconCallMicOn30 : IconCallMicOff30;
  return (
    <MenuArea
      onMenu={onLongPress}
      isPressable
      style={[styles.row, highlighted && styles.highlighted]}
    >
      <Pressable
        role="button"
        aria-label={status ? `${name}, ${t(status.text)}` : name}
        disabled={!onPress && !onLongPress}
        onPress={onPress}
        onLongPress={onLongPress}
        style={({ pressed }) => [styles.person, pressed && styles.pressed]}
      >
        <View style={styles.avatar}>
          {speaking && !isSelf && !reconnecting && <View style={styles.halo} />}
          <Avatar {...avatar} size={ConfMetrics.avatar} />
        </View>
        <View style={styles.texts}>
          <AppText raw numberOfLines={1} style={styles.name}>
            {name}
          </AppText>
          {status && (
            <AppText numberOfLines={1} style={[styles.status, { color: status.color }]}>
              {status.text}
            </AppText>
          )}
        </View>
      </Pressable>
      <Pressable
        role="button"
        aria-label={t(isMicOn ? '静音' : '取消静音')}
        disabled={!onToggleMic}
        hitSlop={S.sm}
        onPress={onToggleMic}
      >
        <Mic size={ConfMetrics.rowIcon} color={mutedByHost ? ConfColors.leave : ConfColors.text} />
      </Pressable>
    </MenuArea>
  );
}

function statusOf({ reconnecting, isSelf, speaking, locallyMuted }: ConferenceMember) {
  const { subText: color, on } = ConfColors;
  if (reconnecting) return { text: '正在重连…', color };
  if (isSelf) return { text: '您自己', color };
  if (speaking) return { text: '正在发言', color: on };
  return locallyMuted ? { text: '本地静音', color } : null;
}

const { avatar: AVATAR, speakingRing: HALO, cardPad: PAD } = ConfMetrics;

const styles = StyleSheet.create({
  row: { alignItems: 'center', flexDirection: 'row', gap: ConfMetrics.rowAvatarGap },
  highlighted: {
    backgroundColor: ConfColors.card,
    borderRadius: 22,
    marginHorizontal: -PAD,
    marginVertical: -S.sm,
    paddingHorizontal: PAD,
    paddingVertical: S.sm,
  },
  person: {
    alignItems: 'center',
    flex: 1,
    flexDirection: 'row',
    gap: ConfMetrics.rowAvatarGap,
    minWidth: 0,
  },
  pressed: { opacity: 0.75 },
  avatar: { height: AVATAR, width: AVATAR },
  halo: {
    backgroundColor: ConfColors.ctlOff,
    borderRadius: HALO / 2,
    height: HALO,
    left: (AVATAR - HALO) / 2,
    position: 'absolute',
    top: (AVATAR - HALO) / 2,
    width: HALO,
  },
  texts: { flex: 1, gap: ConfMetrics.rowTextGap, minWidth: 0 },
  name: {
    color: ConfColors.text,
    fontFamily: FontFamily.bold,
    fontSize: ConfMetrics.rowName.size,
    lineHeight: ConfMetrics.rowName.lh,
  },
  status: { fontSize: ConfMetrics.rowSub.size, lineHeight: ConfMetrics.rowSub.lh },
});
