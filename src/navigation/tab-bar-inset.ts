import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { tabBarMetrics } from '@/theme/tab-bar-metrics';

export { TAB_BAR_DESIGN_H, TAB_BAR_ITEM_H, tabBarMetrics } from '@/theme/tab-bar-metrics';

/** The room that the tab bar, which floats above the pages, takes at their end. */
export const useTabBarInset = (): number => tabBarMetrics(useSafeAreaInsets().bottom).height;
