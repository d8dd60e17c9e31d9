import { LinearGradient } from 'expo-linear-gradient';
import { useRef } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Avatar } from '@/components/avatar/avatar';
import { AvatarFill } from '@/components/avatar/avatar-fill';
import { IconChevronLeft24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { BackButton, NAV_HEIGHT } from '@/components/ui/nav-bar';
import { TextButton } from '@/components/ui/text-button';
import { useT } from '@/i18n/i18n';
import type { ContactProfile } from '@/lib/contacts/contact-profile';
import type { Did } from '@/lib/did';
import { goBack } from '@/navigation/go-back';
import { Pressable } from '@/platform/views/pressable';
import { C, S, T } from '@/theme/tokens';
import { COLLAPSE, HEADER_H, type ProfileMotion } from './profile-motion';

interface Props {
  did: Did;
  profile: ContactProfile;
  /** The address of the person's picture, if they have one. */
  uri: string | null;
  motion: ProfileMotion;
  /** Opens the editor for the contact's remark. Missing if the person isn't a contact. */
  onEdit?: () => void;
  onOpenPicture: (picture: View | null) => void;
}

/** The person's picture in large, which is replaced by a small one as the page scrolls. */
export function ContactProfileHeader({ motion, ...props }: Props) {
  const { scroll, stretch, stage, isPulled, panHandlers } = motion;
  const coverOpacity = scroll.interpolate({
    inputRange: [0, COLLAPSE],
    outputRange: [1, 0],
    extrapolate: 'clamp',
  });
  const grown = Animated.add(1, Animated.divide(stretch, HEADER_H));
  const compact = {
    opacity: scroll.interpolate({
      inputRange: [28, COLLAPSE],
      outputRange: [0, 1],
      extrapolate: 'clamp',
    }),
    transform: [
      {
        translateY: scroll.interpolate({
          inputRange: [0, COLLAPSE],
          outputRange: [0, COLLAPSE],
          extrapolate: 'clamp',
        }),
      },
    ],
  };
  return (
    // While the user pulls the header down, its buttons are disabled, because browsers end the pull
    // with a click on the element under the mouse.
    <View {...panHandlers} style={[styles.header, isPulled && styles.pulled]}>
      <Animated.View
        aria-hidden={stage !== 'cover'}
        style={[styles.cover, { opacity: coverOpacity, transform: [{ scale: grown }] }]}
      >
        <Cover {...props} isInUse={stage === 'cover'} />
      </Animated.View>
      <Animated.View
        aria-hidden={stage !== 'cover'}
        style={[styles.controls, { opacity: coverOpacity }]}
      >
        {stage === 'cover' && <CoverControls onEdit={props.onEdit} />}
      </Animated.View>
      <Animated.View
        aria-hidden={stage !== 'compact'}
        style={[StyleSheet.absoluteFill, compact, stage === 'cover' && styles.untouched]}
      >
        <CompactHeader {...props} isInUse={stage === 'compact'} />
      </Animated.View>
    </View>
  );
}

interface LayerProps extends Omit<Props, 'motion'> {
  isInUse: boolean;
}

function Cover({ did, uri, profile: { title, subtitle }, onOpenPicture, isInUse }: LayerProps) {
  const picture = useRef<View>(null);
  return (
    <Pressable
      ref={picture}
      tabIndex={isInUse ? 0 : -1}
      role="button"
      onPress={() => onOpenPicture(picture.current)}
      style={StyleSheet.absoluteFill}
    >
      <AvatarFill did={did} uri={uri} />
      <LinearGradient {...TOP_SHADE} style={styles.topShade} />
      <LinearGradient {...BOTTOM_SHADE} style={styles.bottomShade} />
      <View style={styles.coverTexts}>
        <AppText raw role="heading" numberOfLines={1} style={styles.coverTitle}>
          {title}
        </AppText>
        <AppText raw numberOfLines={1} style={styles.coverSub}>
          {subtitle}
        </AppText>
      </View>
    </Pressable>
  );
}

function CoverControls({ onEdit }: Pick<Props, 'onEdit'>) {
  const t = useT();
  const { top } = useSafeAreaInsets();
  return (
    <View style={[styles.controlRow, { marginTop: top + S.sm }]}>
      <Pressable
        role="button"
        aria-label={t('返回')}
        hitSlop={S.sm}
        onPress={goBack}
        style={[styles.shade, styles.round]}
      >
        <IconChevronLeft24 color={C.white} />
      </Pressable>
      {onEdit && (
        <View style={[styles.shade, styles.edit]}>
          <TextButton label="编辑" color={C.white} onPress={onEdit} />
        </View>
      )}
    </View>
  );
}

function CompactHeader({
  did,
  profile: { title, subtitle, avatarRef },
  onEdit,
  onOpenPicture,
  isInUse,
}: LayerProps) {
  const { top } = useSafeAreaInsets();
  const picture = useRef<View>(null);
  return (
    <View style={[styles.compact, { paddingTop: top }]}>
      <View style={styles.compactBar}>
        {isInUse && <BackButton onPress={goBack} />}
        {isInUse && onEdit && <TextButton label="编辑" onPress={onEdit} />}
      </View>
      <View style={styles.compactPerson}>
        <Pressable
          ref={picture}
          tabIndex={isInUse ? 0 : -1}
          role="button"
          aria-label={title}
          onPress={() => onOpenPicture(picture.current)}
        >
          <Avatar did={did} avatarRef={avatarRef} size={96} />
        </Pressable>
        {/* Screen readers already read the name on the picture's button. */}
        <AppText raw aria-hidden numberOfLines={1} style={styles.title}>
          {title}
        </AppText>
        <AppText raw numberOfLines={1} style={styles.sub}>
          {subtitle}
        </AppText>
      </View>
    </View>
  );
}

/** Shown at the top of the page when the header's Back button has scrolled away. */
export function ProfileMiniBar({
  did,
  profile,
  motion,
}: Pick<Props, 'did' | 'profile' | 'motion'>) {
  const { top } = useSafeAreaInsets();
  const isInUse = motion.stage === 'bar';
  const opacity = motion.scroll.interpolate({
    inputRange: [90, 160],
    outputRange: [0, 1],
    extrapolate: 'clamp',
  });
  return (
    <Animated.View aria-hidden={!isInUse} style={[styles.mini, { opacity, paddingTop: top }]}>
      <View style={styles.miniRow}>
        <View style={styles.slot}>{isInUse && <BackButton onPress={goBack} />}</View>
        <View style={styles.person}>
          <Avatar did={did} avatarRef={profile.avatarRef} size={30} />
          <AppText raw numberOfLines={1} style={styles.miniTitle}>
            {profile.title}
          </AppText>
        </View>
      </View>
    </Animated.View>
  );
}

// The shades that darken the picture have a middle step, because an even gradient would begin with
// a visible edge.
const TOP_SHADE = {
  colors: ['rgba(0, 0, 0, 0.3)', 'rgba(0, 0, 0, 0.1)', 'rgba(0, 0, 0, 0)'],
  locations: [0, 0.5, 1],
} as const;
const BOTTOM_SHADE = {
  colors: ['rgba(0, 0, 0, 0)', 'rgba(0, 0, 0, 0.14)', 'rgba(0, 0, 0, 0.55)'],
  locations: [0, 0.45, 1],
} as const;

const styles = StyleSheet.create({
  header: { height: HEADER_H },
  pulled: { pointerEvents: 'box-only' },
  cover: { ...StyleSheet.absoluteFill, overflow: 'hidden', transformOrigin: 'top' },
  topShade: { height: 140, left: 0, position: 'absolute', right: 0, top: 0 },
  bottomShade: { bottom: 0, height: 220, left: 0, position: 'absolute', right: 0 },
  coverTexts: { bottom: S.lg, gap: S.xxs, left: 20, position: 'absolute', right: 20 },
  coverTitle: { ...T.titleLg, color: C.white },
  coverSub: { ...T.body, color: 'rgba(255, 255, 255, 0.85)' },
  controls: { ...StyleSheet.absoluteFill, pointerEvents: 'box-none' },
  controlRow: {
    alignItems: 'center',
    flexDirection: 'row',
    justifyContent: 'space-between',
    paddingHorizontal: S.md,
    pointerEvents: 'box-none',
  },
  /** The dark background keeps white icons readable on any picture. */
  shade: {
    alignItems: 'center',
    backgroundColor: 'rgba(0, 0, 0, 0.28)',
    borderRadius: 18,
    height: 36,
    justifyContent: 'center',
  },
  round: { width: 36 },
  edit: { paddingHorizontal: S.md },
  untouched: { pointerEvents: 'none' },
  compact: { backgroundColor: C.bgPage, flex: 1 },
  /**
   * Centres the person's picture and name in the part of the header that is still visible after the
   * page has scrolled.
   */
  compactPerson: {
    alignItems: 'center',
    flex: 1,
    justifyContent: 'center',
    paddingBottom: COLLAPSE,
  },
  compactBar: {
    alignItems: 'center',
    flexDirection: 'row',
    height: NAV_HEIGHT,
    justifyContent: 'space-between',
    paddingLeft: 6,
    paddingRight: S.lg,
  },
  title: { ...T.titleMd, color: C.ink, marginTop: S.md, maxWidth: '88%' },
  sub: { ...T.caption, color: C.textSecondary, marginTop: S.xxs, maxWidth: '88%' },
  mini: {
    backgroundColor: 'rgba(255, 255, 255, 0.98)',
    borderBottomColor: C.divider,
    borderBottomWidth: 1,
    left: 0,
    pointerEvents: 'box-none',
    position: 'absolute',
    right: 0,
    top: 0,
  },
  miniRow: {
    alignItems: 'center',
    flexDirection: 'row',
    height: NAV_HEIGHT,
    paddingHorizontal: 6,
    pointerEvents: 'box-none',
  },
  slot: { width: 44 },
  person: {
    alignItems: 'center',
    flex: 1,
    flexDirection: 'row',
    gap: S.sm,
    minWidth: 0,
    pointerEvents: 'none',
  },
  miniTitle: { ...T.itemTitle, color: C.ink, flex: 1 },
});
