import { router } from 'expo-router';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { usePageWidth } from '@/hooks/use-page-width';
import { useCallState } from '@/services/call/device-store/call-store';
import { formatCallDuration } from '@/services/call/view/call-texts';
import { isMeetingHidden, useConference } from '@/services/conference/conference-store';
import { S } from '@/theme/tokens';
import { CallConnecting } from './call-connecting';
import { CallStatusBand } from './call-status-band';
import { CallFloatingWindow, ConferenceFloatingWindow } from './floating-windows';
import { useCallBand } from './hooks/use-call-band';
import { useCallElapsed } from './hooks/use-call-elapsed';
import { openCall, useOpenInvite } from './hooks/use-call-navigation';
import type { FloatingBounds } from './snap-to-edge';

/** Where the small window of a call first appears, as a share of the screen's height. */
const FIRST_TOP = 390 / 874;

/**
 * What calls and meetings show on top of all other screens: a way back to them or, after a call has
 * started the app or was answered outside of it, a page that covers the app.
 */
export const CallLayer = ({ isConnecting }: { isConnecting: boolean }) =>
  isConnecting ? (
    <View style={StyleSheet.absoluteFill}>
      <CallConnecting />
    </View>
  ) : (
    <View style={styles.layer}>
      <WayBack />
    </View>
  );

/** Leads back to the running meeting or call, or to an invitation that still rings. */
function WayBack() {
  const { phase, meetingId } = useCallState();
  const conference = useConference();
  const band = useCallBand();
  const openInvite = useOpenInvite();
  const width = usePageWidth();
  const { height } = useWindowDimensions();
  const { top, bottom } = useSafeAreaInsets();
  const bounds = { width, height, top: top + S.sm, bottom: bottom + S.sm };
  // A new key puts the window back to its first place, because after a change of the screen's size
  // the old place may be outside.
  const key = `${width} ${height}`;

  if (isMeetingHidden(conference)) return <ConferenceWindow key={key} bounds={bounds} />;
  if (phase === 'connected' || phase === 'rekeying')
    return <CallWindow key={key} bounds={bounds} />;
  return band > 0 ? (
    <CallStatusBand
      width={width}
      height={band}
      onPress={() => (phase === 'idle' ? openInvite() : openCall(meetingId))}
    />
  ) : null;
}

function ConferenceWindow({ bounds }: { bounds: FloatingBounds }) {
  const { meetingId, startedAt } = useConference();
  const duration = formatCallDuration(useCallElapsed(startedAt));
  const open = () => router.push({ pathname: '/call/conference', params: { meetingId } });
  return <ConferenceFloatingWindow {...{ duration, bounds }} onPress={open} />;
}

function CallWindow({ bounds }: { bounds: FloatingBounds }) {
  const { meetingId, peerDid, mediaType, connectedAt } = useCallState();
  return (
    <CallFloatingWindow
      did={peerDid}
      video={mediaType === 'video'}
      duration={formatCallDuration(useCallElapsed(connectedAt))}
      top={Math.round(bounds.height * FIRST_TOP)}
      bounds={bounds}
      onPress={() => openCall(meetingId)}
    />
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, pointerEvents: 'box-none' },
});
