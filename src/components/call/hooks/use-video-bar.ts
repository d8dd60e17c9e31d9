import { useWindowDimensions } from 'react-native';
import { CallMetrics } from '@/theme/call-design';

/**
 * Height of the bars above and below a picture that fills the screen. A phone that lies on its side has
 * no room for them: there the controls stand on the picture.
 */
export function useVideoBar(): number {
  const { height } = useWindowDimensions();
  return height < 3 * CallMetrics.videoBar ? 0 : CallMetrics.videoBar;
}
