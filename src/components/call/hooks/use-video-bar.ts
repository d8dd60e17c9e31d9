import { useWindowDimensions } from 'react-native';
import { CallMetrics } from '@/theme/call-design';

/**
 * The height of the bars above and below a video that fills the screen. 0 on a phone held sideways:
 * it has no room for bars, so the controls lie on top of the video.
 */
export function useVideoBar(): number {
  const { height } = useWindowDimensions();
  return height < 3 * CallMetrics.videoBar ? 0 : CallMetrics.videoBar;
}
