import type { ReactNode } from 'react';
import { Animated, Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { IconCallVideoOn30 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { usePersonAvatar } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { S } from '@/theme/tokens';
import { useDraggable } from './hooks/use-draggable';
import { EDGE_GAP, type FloatingBounds, snapToEdge } from './snap-to-edge';

const SIZE = { width: 80, height: 90 };
const RADIUS = 22;
const MEDIA_SIZE = 40;
const TEXT_COLOR = '#483F61';
/** The call window's distance from the right edge, until the user moves it. */
const FIRST_GAP = 15;

interface WindowProps {
  /** How long the call or meeting has lasted, as a text. */
  duration: string;
  bounds: FloatingBounds;
  onPress: () => void;
}

interface CallProps extends WindowProps {
  did: Did;
  video: boolean;
  /** The call window's distance from the top of the screen, until the user moves it. */
  top: number;
}

/** The small window of a call that continues while its screen is closed. */
export function CallFloatingWindow({ did, video, top, ...props }: CallProps) {
  const t = useT();
  const x = props.bounds.width - SIZE.width - FIRST_GAP;
  return (
    <FloatingWindow {...props} label={t('返回通话')} initial={{ x, y: top }}>
      {video ? CAMERA : <PeerAvatar did={did} />}
    </FloatingWindow>
  );
}

/** The small window of a meeting that continues while its screen is closed. */
export function ConferenceFloatingWindow(props: WindowProps) {
  const t = useT();
  const { width, height } = props.bounds;
  const initial = { x: width - SIZE.width - EDGE_GAP, y: Math.round(height * 0.34) };
  return (
    <FloatingWindow {...props} label={t('返回会议')} initial={initial}>
      {CAMERA}
    </FloatingWindow>
  );
}

const CAMERA = <IconCallVideoOn30 size={MEDIA_SIZE} color={TEXT_COLOR} />;

const PeerAvatar = ({ did }: { did: Did }) => (
  <Avatar {...usePersonAvatar(did)} size={MEDIA_SIZE} />
);

interface FloatingProps extends WindowProps {
  label: string;
  initial: { x: number; y: number };
  children: ReactNode;
}

function FloatingWindow({ duration, bounds, onPress, label, initial, children }: FloatingProps) {
  const { handlers, style } = useDraggable({
    ...{ initial, friction: 7 },
    rest: (at) => snapToEdge(at, SIZE, bounds),
  });
  return (
    <Animated.View {...handlers} style={[styles.window, style]}>
      <GlassSurface whiteAlpha={0.75} style={styles.glass}>
        <Pressable role="button" aria-label={label} onPress={onPress} style={styles.button} />
        {/*
         * The call's duration is outside the button, because a screen reader would read only the
         * button's label.
         */}
        <View style={styles.content}>
          <View style={styles.media}>{children}</View>
          <AppText raw role="timer" style={styles.duration}>
            {duration}
          </AppText>
        </View>
      </GlassSurface>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  window: {
    ...SIZE,
    borderRadius: RADIUS,
    // The window needs a shadow, because most pages are as light as the window.
    boxShadow: '0px 4px 16px rgba(15, 31, 51, 0.18)',
    left: 0,
    position: 'absolute',
    top: 0,
  },
  glass: { borderRadius: RADIUS, flex: 1, overflow: 'hidden' },
  button: { flex: 1 },
  content: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    paddingTop: 15,
    pointerEvents: 'none',
  },
  media: { height: MEDIA_SIZE, width: MEDIA_SIZE },
  duration: { color: TEXT_COLOR, fontSize: 12, lineHeight: 16.8, marginTop: S.xs },
});
