import { router } from 'expo-router';
import { type ComponentType, Fragment } from 'react';
import { type Insets, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Avatar } from '@/components/avatar/avatar';
import { IconHeaderCall21, IconHeaderVideo23 } from '@/components/icons';
import type { IconProps } from '@/components/icons/glyph';
import { AppText } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { BackButton } from '@/components/ui/nav-bar';
import { usePersonAvatar } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { goBack } from '@/navigation/go-back';
import { Pressable } from '@/platform/views/pressable';
import type { CallRecord, Conversation } from '@/services/chat/chat-records';
import { usePeerPresence } from '@/services/store/use-peer-presence';
import { C, Glass, R, S } from '@/theme/tokens';

/** The height without the safe area above. */
export const HEADER_H = 52;

/**
 * How far beside the avatar a press still counts. On the left, this would cover a part of the back
 * button.
 */
const AVATAR_SLOP = { top: 8, right: 8, bottom: 8 };

type MediaType = CallRecord['mediaType'];

interface CallButton {
  media: MediaType;
  label: string;
  Icon: ComponentType<IconProps>;
  /**
   * How far beside the button a press still counts. There is no margin towards the other call
   * button.
   */
  slop: Insets;
}

const CALLS: CallButton[] = [
  {
    media: 'video',
    label: '视频通话',
    Icon: IconHeaderVideo23,
    slop: { top: 6, bottom: 6, left: 6 },
  },
  {
    media: 'audio',
    label: '语音通话',
    Icon: IconHeaderCall21,
    slop: { top: 6, right: 6, bottom: 6 },
  },
];

interface Props {
  conversation: Conversation;
  /** The other person's name. */
  name: string;
  onCall: (media: MediaType) => void;
}

export function ConversationHeader({ conversation: { id, did }, name, onCall }: Props) {
  const t = useT();
  const { top } = useSafeAreaInsets();
  const { online, label } = usePeerPresence(did);
  const openProfile = () => router.push({ pathname: '/contact/[id]', params: { id } });

  return (
    <GlassSurface {...Glass.chatHeaderDirect} style={{ paddingTop: top }}>
      <View style={styles.bar}>
        <BackButton onPress={goBack} />
        <Pressable role="button" aria-label={name} hitSlop={AVATAR_SLOP} onPress={openProfile}>
          <Avatar {...usePersonAvatar(did)} size={40} />
        </Pressable>
        <View style={styles.texts}>
          <AppText raw role="heading" numberOfLines={1} style={styles.name}>
            {name}
          </AppText>
          {label ? (
            <AppText numberOfLines={1} style={[styles.presence, online && styles.online]}>
              {label}
            </AppText>
          ) : null}
        </View>
        <View style={styles.calls}>
          {CALLS.map(({ media, label, Icon, slop }, index) => (
            <Fragment key={media}>
              {index > 0 && <View style={styles.hairline} />}
              <Pressable
                role="button"
                aria-label={t(label)}
                hitSlop={slop}
                onPress={() => onCall(media)}
                style={({ pressed }) => [styles.call, pressed && styles.pressed]}
              >
                <Icon color={C.inkAccent} />
              </Pressable>
            </Fragment>
          ))}
        </View>
      </View>
    </GlassSurface>
  );
}

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    flexDirection: 'row',
    height: HEADER_H,
    paddingLeft: 6,
    paddingRight: S.lg,
  },
  texts: { flex: 1, gap: S.xxs, marginHorizontal: 10, minWidth: 0 },
  name: { color: C.ink, fontSize: 17, fontWeight: '500', lineHeight: 20.4 },
  presence: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
  online: { color: C.success, fontWeight: '500' },
  calls: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.pill,
    flexDirection: 'row',
    height: 40,
  },
  call: { alignItems: 'center', height: 40, justifyContent: 'center', width: 46 },
  pressed: { opacity: 0.6 },
  hairline: { backgroundColor: C.borderStrong, height: 18, width: StyleSheet.hairlineWidth },
});
