import { useFocusEffect } from 'expo-router';
import { useCallback, useRef, useState } from 'react';
import {
  Image,
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  ScrollView,
  StyleSheet,
  useWindowDimensions,
  View,
} from 'react-native';
import { type EdgeInsets, useSafeAreaInsets } from 'react-native-safe-area-context';
import { AppText } from '@/components/ui/app-text';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import * as L from '@/theme/layout';
import { T } from '@/theme/tokens';
import type { OnboardingSlide } from './onboarding-slides';

/** How long each page stays before the next one. */
const STAY_MS = 3000;
/**
 * In browsers, React Native doesn't report the end of a scroll. If the position hasn't changed for
 * this long, scrolling has ended.
 */
const REST_MS = 100;
/**
 * Room for the tails of letters like "g", which reach out of the last line's box. The list would
 * cut them off.
 */
const TAILS = 4;

interface Screen {
  width: number;
  height: number;
  insets: Pick<EdgeInsets, 'top' | 'bottom'>;
}

/** The picture gets the room that the texts and the two buttons below it leave free. */
export function carouselLayout({ width, height, insets }: Screen) {
  const texts = L.TITLE_GAP + L.TITLE_LH + L.SUB_GAP + L.SUB_LH;
  const dots = L.DOTS_GAP + L.DOT_SIZE;
  const buttons = 2 * L.BTN_H + L.BTN_GAP + L.bottomGap(L.BOTTOM_GAP, insets.bottom);
  const room = height - insets.top - L.ART_TOP_GAP - texts - dots - buttons;
  return { pictureSide: Math.max(0, Math.min(width - 2 * L.SCREEN_PAD, room)) };
}

/** Turns its pages by itself, and goes from the last page back to the first. */
export function OnboardingCarousel({ slides }: { slides: readonly OnboardingSlide[] }) {
  const t = useT();
  const width = usePageWidth();
  const { height } = useWindowDimensions();
  const { pictureSide } = carouselLayout({ width, height, insets: useSafeAreaInsets() });
  const [page, setPage] = useState(0);
  const [furthest, setFurthest] = useState(0);
  if (page > furthest) setFurthest(page);
  const list = useRef<ScrollView>(null);
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [isHeld, setHeld] = useState(false);

  useFocusEffect(
    useCallback(() => {
      if (slides.length < 2 || isHeld) return;
      const timer = setTimeout(() => {
        const next = (page + 1) % slides.length;
        list.current?.scrollTo({ x: next * width });
        setPage(next);
      }, STAY_MS);
      return () => clearTimeout(timer);
    }, [isHeld, page, slides.length, width]),
  );

  function onScroll({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) {
    const { x } = nativeEvent.contentOffset;
    clearTimeout(rest.current);
    rest.current = setTimeout(() => setPage(Math.round(x / Math.max(1, width))), REST_MS);
  }

  return (
    <>
      <ScrollView
        ref={list}
        role="region"
        aria-label={t('功能介绍')}
        // Keyboard users can focus the list to turn its pages. While it has the focus, they don't
        // turn by themselves.
        tabIndex={0}
        onFocus={() => setHeld(true)}
        onBlur={() => setHeld(false)}
        horizontal
        pagingEnabled
        showsHorizontalScrollIndicator={false}
        onScroll={onScroll}
        scrollEventThrottle={16}
        style={styles.list}
      >
        {slides.map(({ key, image, title, sub }, index) => (
          <View key={key} style={[styles.page, { width }]}>
            <Image
              // Pictures load one page ahead, so that the first page needn't wait for all of them.
              source={index <= furthest + 1 ? image : undefined}
              style={[styles.art, { height: pictureSide, width: pictureSide }]}
            />
            <AppText role="heading" numberOfLines={1} style={styles.title}>
              {title}
            </AppText>
            <AppText numberOfLines={2} style={styles.sub}>
              {sub}
            </AppText>
          </View>
        ))}
      </ScrollView>
      <View style={styles.gap} />
      <View testID="dots" style={styles.dots}>
        {slides.map(({ key }, index) => (
          <View key={key} style={[styles.dot, index === page && styles.activeDot]} />
        ))}
      </View>
    </>
  );
}

const styles = StyleSheet.create({
  list: { flexGrow: 0, marginBottom: -TAILS, marginTop: L.ART_TOP_GAP },
  page: { alignItems: 'center', paddingBottom: TAILS },
  art: { borderRadius: L.ART_RADIUS },
  title: {
    ...T.titleMd,
    color: L.TITLE_COLOR,
    fontSize: L.TITLE_SIZE,
    lineHeight: L.TITLE_LH,
    marginTop: L.TITLE_GAP,
  },
  sub: {
    ...T.body,
    color: L.SUB_COLOR,
    fontSize: L.SUB_SIZE,
    lineHeight: L.SUB_LH,
    marginTop: L.SUB_GAP,
    paddingHorizontal: L.TEXT_PAD,
    textAlign: 'center',
  },
  // On a short screen the dots stand halfway between the text and the buttons.
  gap: { flex: 1, maxHeight: L.DOTS_GAP },
  dots: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: L.DOT_GAP,
    justifyContent: 'center',
  },
  dot: {
    backgroundColor: L.DOT_COLOR,
    borderRadius: L.DOT_SIZE / 2,
    height: L.DOT_SIZE,
    width: L.DOT_SIZE,
  },
  activeDot: {
    backgroundColor: L.DOT_ACTIVE_COLOR,
    borderRadius: L.DOT_ACTIVE_RADIUS,
    width: L.DOT_ACTIVE_W,
  },
});
