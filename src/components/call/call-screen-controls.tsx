import { type ReactNode, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import {
  IconCallAnswer30,
  IconCallCancel30,
  IconCallFlip30,
  IconCallHangup30,
  IconCallMicOff30,
  IconCallMicOn30,
  IconCallSpeakerOn30,
  IconCallVideoOff30,
  IconCallVideoOn30,
} from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { choosesAudioOutput } from '@/platform/audio-route';
import { callActions, useDeviceState } from '@/services/call/device-store/call-store';
import { CallColors, CallMetrics, CallType } from '@/theme/call-design';
import { CallControlButton } from './call-control-button';
import { callFont } from './call-font';
import { useShrunkRow } from './hooks/use-shrunk-row';

/**
 * Which buttons the screen shows: "outcome" after a call that wasn't answered or failed, "choice"
 * while a call rings, "none" while a failed call is still being ended, or if the phone's own call
 * screen has the buttons.
 */
export type CallControlsMode = 'outcome' | 'choice' | 'call' | 'none';

/**
 * How long new buttons ignore presses. On narrow phones, the button that hangs up partly covers the
 * place of the one that answers, so a second, impatient press would end the call.
 */
const SETTLE_MS = 500;

interface Props {
  mode: CallControlsMode;
  /**
   * The call that is on the screen. A press must not reach another call that has just taken its
   * place.
   */
  meetingId: string;
  /** Whether the call is connected, so that camera and microphone can be switched. */
  connected: boolean;
  hasOutcome: boolean;
}

/** The row of round buttons at the bottom of the call's screen. */
export function CallScreenControls({ mode, meetingId, connected, hasOutcome }: Props) {
  const { bottom } = useSafeAreaInsets();
  const above = hasOutcome ? CallMetrics.retryRow.btnBottom : CallMetrics.ctlRowBottom;
  const isNew = useIsNew(mode);
  return (
    <View style={[styles.row, styles[mode], { marginBottom: bottom + above }, useShrunkRow()]}>
      {mode === 'outcome' && <OutcomeButtons isNew={isNew} />}
      {mode === 'choice' && <ChoiceButtons {...{ meetingId, isNew }} />}
      {mode === 'call' && <CallButtons {...{ meetingId, connected, isNew }} />}
    </View>
  );
}

/**
 * True for a moment after the buttons have changed. Those that start, answer or end a call can't be
 * pressed meanwhile, because the finger may have aimed at the former ones. The screen's first
 * buttons work at once, unless the call rings: the screen has then opened by itself, perhaps under
 * a finger that was typing.
 */
function useIsNew(mode: CallControlsMode): boolean {
  const [settled, setSettled] = useState<CallControlsMode>(mode === 'choice' ? 'none' : mode);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(mode), SETTLE_MS);
    return () => clearTimeout(timer);
  }, [mode]);
  return settled !== mode;
}

function OutcomeButtons({ isNew }: { isNew: boolean }) {
  const t = useT();
  return (
    <>
      <Labelled label="重拨">
        <CallControlButton
          tone="answer"
          halo={false}
          aria-label={t('重拨')}
          disabled={isNew}
          onPress={callActions.redial}
        >
          <IconCallAnswer30 color={CallColors.white} />
        </CallControlButton>
      </Labelled>
      <Labelled label="取消">
        <CallControlButton
          tone="hangup"
          aria-label={t('取消')}
          onPress={callActions.dismissOutcome}
        >
          <IconCallCancel30 color={CallColors.white} />
        </CallControlButton>
      </Labelled>
    </>
  );
}

const Labelled = ({ label, children }: { label: string; children: ReactNode }) => (
  <View style={styles.labelled}>
    {children}
    <AppText aria-hidden style={styles.label}>
      {label}
    </AppText>
  </View>
);

interface ButtonsProps {
  meetingId: string;
  isNew: boolean;
}

function ChoiceButtons({ meetingId, isNew }: ButtonsProps) {
  const t = useT();
  return (
    <>
      <CallControlButton
        tone="hangup"
        aria-label={t('拒接')}
        disabled={isNew}
        onPress={() => void callActions.reject(meetingId)}
      >
        <IconCallHangup30 color={CallColors.white} />
      </CallControlButton>
      <CallControlButton
        tone="answer"
        aria-label={t('接听')}
        disabled={isNew}
        onPress={() => callActions.accept(meetingId)}
      >
        <IconCallAnswer30 color={CallColors.white} />
      </CallControlButton>
    </>
  );
}

function CallButtons({ meetingId, connected, isNew }: ButtonsProps & { connected: boolean }) {
  const t = useT();
  const { micOn, cameraOn, audioOutput } = useDeviceState();
  const isMuted = connected && !micOn;
  const isOnSpeaker = audioOutput === 'speaker';
  return (
    <>
      {cameraOn ? (
        <CallControlButton aria-label={t('切换前后置摄像头')} onPress={callActions.switchCamera}>
          <IconCallFlip30 color={CallColors.white} />
        </CallControlButton>
      ) : (
        <CallControlButton
          tone={isOnSpeaker ? 'on' : 'normal'}
          aria-label={t(isOnSpeaker ? '免提已开' : '听筒')}
          disabled={!choosesAudioOutput}
          style={!choosesAudioOutput && styles.useless}
          onPress={() => void callActions.toggleAudioOutput()}
        >
          <IconCallSpeakerOn30 color={CallColors.white} />
        </CallControlButton>
      )}
      <CallControlButton
        tone={cameraOn ? 'on' : 'normal'}
        aria-label={t(cameraOn ? '关闭摄像头' : '开启摄像头')}
        disabled={!connected}
        onPress={callActions.toggleCamera}
      >
        {cameraOn ? (
          <IconCallVideoOn30 color={CallColors.white} />
        ) : (
          <IconCallVideoOff30 color={CallColors.white} />
        )}
      </CallControlButton>
      <CallControlButton
        tone={connected && micOn ? 'on' : 'normal'}
        aria-label={t(isMuted ? '取消静音' : '静音')}
        disabled={!connected}
        onPress={callActions.toggleMic}
      >
        {isMuted ? (
          <IconCallMicOff30 color={CallColors.white} />
        ) : (
          <IconCallMicOn30 color={CallColors.white} />
        )}
      </CallControlButton>
      <CallControlButton
        tone="hangup"
        aria-label={t('挂断')}
        disabled={isNew}
        onPress={() => void callActions.hangup(meetingId)}
      >
        <IconCallHangup30 color={CallColors.white} />
      </CallControlButton>
    </>
  );
}

const styles = StyleSheet.create({
  useless: { opacity: 0.4 },
  row: { flexDirection: 'row', minHeight: CallMetrics.ctlSize },
  outcome: { gap: 40, justifyContent: 'center' },
  choice: { alignItems: 'center', gap: 80, justifyContent: 'center' },
  call: { justifyContent: 'space-between', paddingHorizontal: CallMetrics.ctlRowPadH },
  none: {},
  labelled: { alignItems: 'center', gap: CallMetrics.retryRow.labelGap },
  label: { ...callFont(CallType.ctlLabel), color: CallColors.text },
});
