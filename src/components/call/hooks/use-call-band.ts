import { usePathname } from 'expo-router';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { usePageWidth } from '@/hooks/use-page-width';
import { useCallState } from '@/services/call/device-store/call-store';
import { isCallRoute } from '@/services/call/view/call-entry-rules';
import { isMeetingHidden, useConference } from '@/services/conference/conference-store';
import { usePendingInvite } from '@/services/conference/invites/pending-conference-invites';
import { DESIGN_W } from '@/theme/layout-constants';
import { S } from '@/theme/tokens';
import { useSystemCallUiState } from './use-system-call-ui-state';

/**
 * The height of the band that leads back to a call, on a screen that is `DESIGN_W` wide. On other
 * screens it grows or shrinks with the width.
 */
export const BAND_DESIGN_H = 66;

/**
 * The height of the band that leads back to a call that isn't connected yet, or to an invitation to
 * a meeting. 0 if there is none.
 */
export function useCallBand(): number {
  const isElsewhere = !isCallRoute(usePathname());
  const { phase } = useCallState();
  const conference = useConference();
  const isInvited = usePendingInvite() !== null;
  const { ownsIncoming } = useSystemCallUiState();
  const height = (BAND_DESIGN_H * usePageWidth()) / DESIGN_W;
  const { top } = useSafeAreaInsets();

  const isComing =
    phase === 'calling' ||
    phase === 'connecting' ||
    ((phase === 'ringing' || (phase === 'idle' && isInvited)) && !ownsIncoming);
  return isElsewhere && isComing && !isMeetingHidden(conference) ? Math.max(height, top + S.md) : 0;
}
