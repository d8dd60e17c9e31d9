import { useEffect, useState } from 'react';
import { Pressable, type StyleProp, StyleSheet, type TextStyle, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconCallMinimize24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Spoken } from '@/components/ui/spoken';
import { Toast } from '@/components/ui/toast';
import { usePersonAvatar, usePersonName } from '@/hooks/use-person';
import { useRouteParams } from '@/hooks/use-route-params';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { goBack } from '@/navigation/go-back';
import { useCallNotice } from '@/services/call/device-store/call-notice';
import {
  callActions,
  useCallNetworkText,
  useCallOutcome,
  useCallPeerMediaLost,
  useCallReconnecting,
  useCallState,
  useDeviceState,
  useOtherDeviceBusy,
  useRemoteVideoOn,
  useStartBlocked,
} from '@/services/call/device-store/call-store';
import { callScreenActionTarget, callScreenRinging } from '@/services/call/view/call-overlay-rules';
import { CallText, formatCallDuration, shouldShowVideo } from '@/services/call/view/call-texts';
import { CallColors, CallMetrics, CallType } from '@/theme/call-design';
import { CallAvatarBackdrop } from './call-avatar-backdrop';
import { callFont } from './call-font';
import { CallHeaderInfo } from './call-header-info';
import { CallOtherDeviceModal } from './call-other-device-modal';
import { CallHintPill, CallReconnectPill } from './call-pills';
import { type CallControlsMode, CallScreenControls } from './call-screen-controls';
import { callStatusLine } from './call-status-line';
import { useCallElapsed } from './hooks/use-call-elapsed';
import { useCallExit } from './hooks/use-call-exit';
import { useRecoveredRemoteVideo } from './hooks/use-recovered-remote-video';
import { useSystemCallUiState } from './hooks/use-system-call-ui-state';
import { useVideoBar } from './hooks/use-video-bar';
import { CallVideoBlock } from './video/call-video-block';

const START_BLOCKED_MS = 2000;

/**
 * A voice or video call with one person, from the first ring until the user has seen how it ended.
 */
export function CallScreen() {
  const { meetingId: routeMeetingId = '' } = useRouteParams<'meetingId'>();
  const { top, bottom } = useSafeAreaInsets();
  const { phase, accepting, meetingId, peerDid, mediaType, peerSlow } = useCallState();
  const outcome = useCallOutcome();
  const { micOn } = useDeviceState();
  const { ownsIncoming: systemOwnsIncoming } = useSystemCallUiState();
  const networkText = useCallNetworkText();
  // While a notice is shown, for example that no camera was found, the text about a bad network is
  // hidden, because both have the same place.
  const hasNotice = useCallNotice() !== null;
  useCallExit(routeMeetingId);

  const connected = phase === 'connected' || phase === 'rekeying';
  const { isShown, isFull, ...pictures } = usePictures(connected);
  const peer = outcome?.peerDid || peerDid;
  const ringing = callScreenRinging({ phase, accepting, systemOwnsIncoming });
  const status = callStatusLine({
    call: { phase, accepting, peerSlow, mediaType: outcome?.mediaType ?? mediaType },
    outcome,
    isChoice: ringing === 'choice',
  });
  return (
    <View style={styles.page}>
      {!isFull && <Backdrop did={peer} />}
      {!(isFull && pictures.main === 'self') && (
        <Peer did={peer} active={connected} status={status} />
      )}
      {isFull && <Bars />}
      <View style={[styles.topRow, { top: top + TOP_ROW }]}>
        {connected && <Duration style={isFull && styles.fullDuration} />}
        <Minimize />
      </View>
      {isShown && (
        <CallVideoBlock
          {...pictures}
          controlsHeight={bottom + CallMetrics.ctlRowBottom + CallMetrics.ctlSize}
        />
      )}
      {connected && networkText && !hasNotice && (
        <View style={[styles.pill, { top: top + CallMetrics.reconnect.top }]}>
          <CallReconnectPill text={networkText} />
        </View>
      )}
      <View style={styles.space} />
      {isShown && !micOn && (
        <View style={styles.hint}>
          <CallHintPill text={CallText.selfMicOff} />
        </View>
      )}
      <CallScreenControls
        mode={controlsFor(ringing, outcome !== null, phase === 'ended' || phase === 'idle')}
        meetingId={callScreenActionTarget(meetingId, routeMeetingId)}
        connected={connected}
        hasOutcome={outcome !== null}
      />
      <Notices />
    </View>
  );
}

function controlsFor(
  ringing: ReturnType<typeof callScreenRinging>,
  hasOutcome: boolean,
  isOver: boolean,
): CallControlsMode {
  if (hasOutcome) return isOver ? 'outcome' : 'none';
  if (ringing) return ringing === 'choice' ? 'choice' : 'none';
  return 'call';
}

/** Which of the two videos are shown, and which of them fills the screen. */
function usePictures(connected: boolean) {
  const { peerDid, mediaType } = useCallState();
  const { cameraOn, permissionDenied } = useDeviceState();
  const remoteVideoOn = useRemoteVideoOn();
  const isReconnecting = useCallReconnecting();
  const isPeerLost = useCallPeerMediaLost();
  const isFlowing = useRecoveredRemoteVideo(peerDid, isReconnecting || isPeerLost);
  const isPeerSeen = remoteVideoOn && isFlowing;
  const [isSwapped, setSwapped] = useState(false);

  const isVideo =
    connected && shouldShowVideo({ connected, mediaType, remoteVideoOn, localCameraOn: cameraOn });
  const main = isSwapped && cameraOn ? 'self' : isPeerSeen ? 'peer' : null;
  const lacksCamera = connected && mediaType === 'video' && permissionDenied === 'camera';
  return {
    main,
    isPeerSeen,
    onSwap: () => setSwapped(!isSwapped),
    isFull: isVideo && main !== null,
    isShown: isVideo || lacksCamera,
  } as const;
}

const Backdrop = ({ did }: { did: Did }) => <CallAvatarBackdrop {...usePersonAvatar(did)} />;

/** The bars above and below the large video, behind the texts and buttons. */
function Bars() {
  const height = useVideoBar();
  return (
    <>
      <View style={[styles.bar, { height, top: 0 }]} />
      <View style={[styles.bar, { height, bottom: 0 }]} />
    </>
  );
}

interface PeerProps {
  did: Did;
  active: boolean;
  status: string | undefined;
}

/** The other person's name and picture. Their video covers both as soon as it arrives. */
function Peer({ did, active, status }: PeerProps) {
  const { top } = useSafeAreaInsets();
  const name = usePersonName(did);
  const t = useT();
  return (
    <>
      {status && <Spoken text={`${name} ${t(status)}`} />}
      <View style={[styles.abovePeer, { flexBasis: top + HEADER_TOP }]} />
      <CallHeaderInfo {...{ name, active, status }} {...usePersonAvatar(did)} />
    </>
  );
}

/** A separate component, so that only this line renders every second and not the whole screen. */
function Duration({ style }: { style: StyleProp<TextStyle> }) {
  const { connectedAt } = useCallState();
  return (
    <AppText raw style={[styles.duration, style]}>
      {formatCallDuration(useCallElapsed(connectedAt))}
    </AppText>
  );
}

function Minimize() {
  const t = useT();
  return (
    <Pressable
      role="button"
      aria-label={t('缩小通话窗口')}
      onPress={goBack}
      style={styles.minimize}
    >
      <IconCallMinimize24 size={CallMetrics.minimize} color={CallColors.text} />
    </Pressable>
  );
}

/**
 * Tells the user that another of their devices is in a call, or that a call couldn't be started.
 */
function Notices() {
  const isOtherDeviceBusy = useOtherDeviceBusy();
  const startBlocked = useStartBlocked();

  useEffect(() => {
    if (!startBlocked) return;
    const timer = setTimeout(callActions.clearStartBlocked, START_BLOCKED_MS);
    return () => clearTimeout(timer);
  }, [startBlocked]);

  return (
    <>
      <CallOtherDeviceModal
        visible={isOtherDeviceBusy}
        onDismiss={callActions.dismissOtherDevice}
      />
      <Toast message={startBlocked ?? undefined} kind="err" />
    </>
  );
}

/** The height of the top row. A finger needs this much, although the icon in the row is smaller. */
const TOUCH = 48;
const TOUCH_MARGIN = (TOUCH - CallMetrics.minimize) / 2;
const TOP_ROW = CallMetrics.topBarOffset - TOUCH_MARGIN;
const HEADER_TOP = CallMetrics.topBarOffset + CallMetrics.minimize + CallMetrics.headerTop;

const styles = StyleSheet.create({
  // On a low screen, the other person's picture lies partly above the upper edge. Otherwise the
  // controls would lie below the lower one.
  page: { backgroundColor: CallColors.bg, flex: 1, justifyContent: 'flex-end' },
  bar: {
    backgroundColor: CallColors.bar,
    left: 0,
    position: 'absolute',
    right: 0,
  },
  // This space shrinks on a low screen, because otherwise the controls would be below the screen's
  // edge.
  abovePeer: { flexShrink: 1 },
  topRow: {
    alignItems: 'center',
    height: TOUCH,
    justifyContent: 'center',
    left: 0,
    position: 'absolute',
    right: 0,
    // The top row has to lie over the video, which fills the whole height if there is no room for
    // bars above and below it.
    zIndex: 1,
  },
  minimize: {
    alignItems: 'center',
    height: TOUCH,
    justifyContent: 'center',
    left: CallMetrics.minimizeLeft - TOUCH_MARGIN,
    position: 'absolute',
    width: TOUCH,
  },
  duration: { ...callFont(CallType.duration), color: CallColors.text },
  fullDuration: { marginTop: 2 * TOUCH_MARGIN + 25 },
  pill: { left: 0, position: 'absolute', right: 0 },
  // This empty space lies over the small video, which has to get the presses.
  space: { flex: 1, pointerEvents: 'none' },
  hint: { marginBottom: CallMetrics.pill.gapV },
});
