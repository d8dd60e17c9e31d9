import { useEffect, useState } from 'react';
import { Animated, PanResponder, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AvatarFill } from '@/components/avatar/avatar-fill';
import { IconChevronLeft24 } from '@/components/icons';
import { Backdrop } from '@/components/ui/backdrop';
import { PageModal } from '@/components/ui/page-modal';
import { TwoLines } from '@/components/ui/two-lines';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { useLasting } from '@/lib/use-lasting';
import { NATIVE_DRIVER } from '@/platform/views/animation';
import { Pressable } from '@/platform/views/pressable';
import { C, T } from '@/theme/tokens';
import { LIGHTBOX, type LightboxOrigin, lightboxGeometry } from './profile/lightbox-geometry';

const BAR_H = 52;

interface Props {
  did: Did;
  /** The address of the person's picture, if they have one. */
  uri?: string | null;
  name: string;
  sub?: string;
  /** The place of the pressed picture on the page. Null if it's unknown. */
  origin: LightboxOrigin | null;
  /** Called when the closing animation has ended. */
  onClose: () => void;
}

/** Shows a person's picture enlarged. It grows out of the picture that was pressed. */
export function AvatarLightbox({ did, uri, name, sub, origin, onClose }: Props) {
  const width = usePageWidth();
  const { height } = useWindowDimensions();
  const start = lightboxGeometry(width, height, origin);
  const { progress, corner, drag, close, panHandlers } = useLightboxMotion(onClose);

  const dragShare = drag.interpolate({ inputRange: [0, LIGHTBOX.dragRange], outputRange: [0, 1] });
  const fade = Animated.multiply(progress, between(dragShare, 1, 0));
  const picture = {
    height: width,
    opacity: progress.interpolate({
      inputRange: [0, 0.15],
      outputRange: [0, 1],
      extrapolate: 'clamp',
    }),
    top: start.top,
    transform: [
      { translateX: between(progress, start.shiftX, 0) },
      { translateY: Animated.add(between(progress, start.shiftY, 0, 'extend'), drag) },
      {
        scale: Animated.multiply(
          between(progress, start.scale, 1, 'extend'),
          between(dragShare, 1, LIGHTBOX.minDragScale),
        ),
      },
    ],
    width,
  };
  return (
    <PageModal
      aria-label={name}
      animationType="none"
      onRequestClose={close}
      statusBarTranslucent
      transparent
      visible
    >
      <Animated.View style={[StyleSheet.absoluteFill, styles.backdrop, { opacity: fade }]}>
        <Backdrop onPress={close} style={StyleSheet.absoluteFill} />
      </Animated.View>
      <Animated.View {...panHandlers} style={[styles.picture, picture]}>
        {/*
         * The corners have a view of their own, because a view that the native driver moves can't
         * also be animated without it.
         */}
        <Animated.View style={[styles.clip, { borderRadius: between(corner, start.radius, 0) }]}>
          <AvatarFill did={did} uri={uri} />
        </Animated.View>
      </Animated.View>
      <Animated.View style={[styles.top, { opacity: fade }]}>
        <TopBar name={name} sub={sub} onBack={close} />
      </Animated.View>
    </PageModal>
  );
}

const between = (
  value: Animated.Value | Animated.AnimatedInterpolation<number>,
  from: number,
  to: number,
  extrapolate: 'clamp' | 'extend' = 'clamp',
) => value.interpolate({ inputRange: [0, 1], outputRange: [from, to], extrapolate });

function TopBar({ name, sub, onBack }: Pick<Props, 'name' | 'sub'> & { onBack: () => void }) {
  const t = useT();
  const { top } = useSafeAreaInsets();
  return (
    <View style={[styles.bar, { paddingTop: top }]}>
      <Pressable
        role="button"
        aria-label={t('返回')}
        hitSlop={10}
        onPress={onBack}
        style={styles.slot}
      >
        <IconChevronLeft24 color={C.white} />
      </Pressable>
      <TwoLines
        title={name}
        sub={sub}
        titleStyle={styles.name}
        subStyle={styles.sub}
        style={styles.texts}
      />
      <View style={styles.slot} />
    </View>
  );
}

/**
 * The values behind the animations. `progress` moves and enlarges the picture, and `corner` makes
 * its round corners square: both run from 0 (closed) to 1 (open). `drag` is how far the user has
 * pulled the picture down.
 */
function useLightboxMotion(onClose: () => void) {
  const lasting = useLasting({ onClose });
  const [motion] = useState(() => {
    const progress = new Animated.Value(0);
    const corner = new Animated.Value(0);
    const drag = new Animated.Value(0);
    const open = () => {
      spring(progress, 1).start();
      spring(corner, 1, false).start();
    };
    const close = () => {
      spring(drag, 0).start();
      spring(corner, 0, false).start();
      spring(progress, 0).start(({ finished }) => finished && lasting.onClose());
    };
    return { progress, corner, drag, open, close, ...createPull(drag, close) };
  });

  useEffect(() => motion.open(), [motion]);
  return motion;
}

const spring = (value: Animated.Value, toValue: number, useNativeDriver = NATIVE_DRIVER) =>
  Animated.spring(value, { toValue, stiffness: 300, damping: 30, mass: 1, useNativeDriver });

function createPull(drag: Animated.Value, close: () => void) {
  const release = () => spring(drag, 0).start();
  return PanResponder.create({
    onMoveShouldSetPanResponder: (_, { dy }) => Math.abs(dy) > LIGHTBOX.gestureThreshold,
    onPanResponderMove: (_, { dy }) => drag.setValue(Math.max(0, dy)),
    onPanResponderRelease(_, { dy, vy }) {
      if (dy > LIGHTBOX.closeDistance || vy > LIGHTBOX.closeSpeed) close();
      else release();
    },
    onPanResponderTerminate: release,
  });
}

const styles = StyleSheet.create({
  backdrop: { backgroundColor: C.black },
  picture: { left: 0, position: 'absolute', userSelect: 'none' },
  clip: { backgroundColor: C.black, flex: 1, overflow: 'hidden' },
  top: { left: 0, position: 'absolute', right: 0, top: 0 },
  bar: { alignItems: 'center', backgroundColor: 'rgba(0, 0, 0, 0.25)', flexDirection: 'row' },
  slot: { alignItems: 'center', height: BAR_H, justifyContent: 'center', width: BAR_H },
  texts: { alignItems: 'center', gap: 0, pointerEvents: 'none' },
  name: { ...T.itemTitle, color: C.white },
  sub: { ...T.tiny, color: C.white, opacity: 0.8 },
});
