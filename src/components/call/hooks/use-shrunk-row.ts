import type { ViewStyle } from 'react-native';
import { usePageWidth } from '@/hooks/use-page-width';
import { CallMetrics } from '@/theme/call-design';

const ROW_W = 4 * CallMetrics.ctlSize + 2 * CallMetrics.ctlRowPadH;

/**
 * Draws a call's row of buttons smaller in a page that is too narrow for four of them, as when a
 * browser enlarges everything. Otherwise the last button, which ends the call, would lie outside.
 */
export function useShrunkRow(): ViewStyle | undefined {
  const width = usePageWidth();
  if (width >= ROW_W) return undefined;
  return {
    marginHorizontal: (width - ROW_W) / 2,
    transform: [{ scale: width / ROW_W }],
    transformOrigin: 'bottom',
  };
}
