import { router, usePathname } from 'expo-router';
import { useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AppText } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { serverTimeNow } from '@/core/server-clock';
import { useT } from '@/i18n/i18n';
import { badgeCount } from '@/lib/badge-count';
import { TAB_BAR_ITEM_H, tabBarMetrics } from '@/navigation/tab-bar-inset';
import { requestUnreadJump } from '@/state/unread-jump';
import { C, Glass, R, Shadow, T } from '@/theme/tokens';
import { HOME_TABS, type HomeTab, homeTabAt } from './home-tabs';

const DOUBLE_PRESS_MS = 300;

/**
 * A bar that floats over the three home screens. Their lists leave room for it below the last row.
 */
export function AppTabBar({ unread }: { unread: number }) {
  const t = useT();
  const selected = useSelectedTab();
  const lastPress = useRef(0);

  /** Two quick presses on the selected chats tab scroll to an unread chat. */
  function pressSelected({ screen }: HomeTab): void {
    if (screen !== 'index') return;
    const now = serverTimeNow();
    const isSecond = now - lastPress.current < DOUBLE_PRESS_MS;
    lastPress.current = isSecond ? 0 : now;
    if (isSecond) requestUnreadJump();
  }

  return (
    <GlassSurface
      {...Glass.tabBar}
      role="tablist"
      style={[styles.bar, tabBarMetrics(useSafeAreaInsets().bottom)]}
    >
      {HOME_TABS.map((tab) => {
        const isSelected = tab === selected;
        const badge = tab.screen === 'index' && unread > 0 && badgeCount(unread);
        return (
          <Pressable
            key={tab.screen}
            role="tab"
            aria-label={badge ? `${t(tab.title)} ${badge}` : t(tab.title)}
            aria-selected={isSelected}
            onPress={() => (isSelected ? pressSelected(tab) : router.replace(tab.path))}
            style={styles.item}
          >
            <tab.Icon color={isSelected ? C.inkAccent : C.textTertiary} filled={isSelected} />
            {badge && (
              <View style={styles.badge}>
                {/* A larger line wouldn't fit into the badge, and an iPhone would leave it out. */}
                <AppText raw maxFontSizeMultiplier={1.25} style={styles.count}>
                  {badge}
                </AppText>
              </View>
            )}
          </Pressable>
        );
      })}
    </GlassSurface>
  );
}

/** The selected tab. It stays selected while another screen covers the tabs. */
function useSelectedTab(): HomeTab | undefined {
  const current = homeTabAt(usePathname());
  const [last, setLast] = useState(current);
  if (current && current !== last) setLast(current);
  return current ?? last;
}

const styles = StyleSheet.create({
  bar: {
    ...Shadow.tabBar,
    alignItems: 'center',
    borderTopLeftRadius: 22,
    borderTopRightRadius: 22,
    bottom: 0,
    flexDirection: 'row',
    justifyContent: 'space-between',
    left: 0,
    overflow: 'hidden',
    paddingHorizontal: 44,
    position: 'absolute',
    right: 0,
  },
  item: { alignItems: 'center', height: TAB_BAR_ITEM_H, justifyContent: 'center', width: 60 },
  badge: {
    alignItems: 'center',
    backgroundColor: '#FF4E16',
    borderRadius: R.pill,
    height: 18,
    justifyContent: 'center',
    left: 34,
    minWidth: 18,
    paddingHorizontal: 5,
    position: 'absolute',
    top: 5,
  },
  count: { ...T.labelMedium, color: C.white },
});
