import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { tabBarMetrics } from '@/theme/tab-bar-metrics';

export { TAB_BAR_DESIGN_H, TAB_BAR_ITEM_H, tabBarMetrics } from '@/theme/tab-bar-metrics';

/**
 * The height of the tab bar, which floats above the pages. Each page needs this much empty space at
 * its end.
 */
export const useTabBarInset = (): number => tabBarMetrics(useSafeAreaInsets().bottom).height;
