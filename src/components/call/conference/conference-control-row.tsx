import { LinearGradient } from 'expo-linear-gradient';
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useShrunkRow } from '@/components/call/hooks/use-shrunk-row';
import {
  IconCallAnswer30,
  IconCallMicOff30,
  IconCallMicOn30,
  IconCallVideoOff30,
  IconCallVideoOn30,
  IconConfLeave19,
} from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import { ctlRowPad } from '@/services/chat/view/meeting-view';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import type { ConferenceControls } from './hooks/use-conference-controls';

interface JoinedProps {
  controls: Pick<
    ConferenceControls,
    'cameraOn' | 'toggleCamera' | 'micOn' | 'isMutedByHost' | 'toggleMic' | 'leave'
  >;
  /** The text below the microphone while it is off. */
  micOffLabel?: string;
}

/** The buttons for camera, microphone and leaving, below the list of members. */
export function ConferenceControlRow({ controls, micOffLabel }: JoinedProps) {
  const { cameraOn, toggleCamera, leave } = controls;
  const pad = ctlRowPad(usePageWidth());
  return (
    <Foot>
      <View style={[styles.joined, { marginHorizontal: pad }]}>
        <Control
          label="摄像头"
          isOn={cameraOn}
          color={cameraOn ? ConfColors.on : ConfColors.ctlOff}
          onPress={toggleCamera}
          style={styles.side}
        >
          {cameraOn ? (
            <IconCallVideoOn30 color={ConfColors.text} />
          ) : (
            <IconCallVideoOff30 color={ConfColors.text} />
          )}
        </Control>
        <Microphone {...{ controls, micOffLabel }} />
        <Control label="离开" color={ConfColors.leave} onPress={leave} style={styles.side}>
          <IconConfLeave19 size={24} color={ConfColors.text} />
        </Control>
      </View>
    </Foot>
  );
}

interface InvitedProps {
  isJoining: boolean;
  onIgnore: () => void;
  onJoin: () => void;
}

/** The buttons for declining or accepting an invitation. */
export const ConferenceChoiceRow = ({ isJoining, onIgnore, onJoin }: InvitedProps) => (
  <Foot>
    <View style={styles.choice}>
      <Control label="忽略" color={ConfColors.leave} onPress={onIgnore}>
        <IconConfLeave19 size={24} color={ConfColors.text} />
      </Control>
      <Control label="加入" color={ConfColors.on} onPress={onJoin} disabled={isJoining}>
        <IconCallAnswer30 color={ConfColors.text} />
      </Control>
    </View>
  </Foot>
);

/** The area of the controls. The members' list fades out behind it. */
function Foot({ children }: { children: ReactNode }) {
  const { bottom } = useSafeAreaInsets();
  return (
    <>
      <LinearGradient colors={[`${ConfColors.bg}00`, ConfColors.bg]} style={styles.shade} />
      <View
        style={[styles.foot, { bottom: Math.max(bottom, ConfMetrics.ctlBottom) }, useShrunkRow()]}
      >
        {children}
      </View>
    </>
  );
}

interface ControlProps {
  label: string;
  /** Whether the camera is on. Leave it out for buttons that don't switch the camera. */
  isOn?: boolean;
  color: string;
  onPress: () => void;
  disabled?: boolean;
  style?: object;
  children: ReactNode;
}

const Control = ({ label, isOn, color, onPress, disabled, style, children }: ControlProps) => (
  <Pressable
    role={isOn === undefined ? 'button' : 'switch'}
    aria-checked={isOn}
    disabled={disabled}
    onPress={onPress}
    style={({ pressed }) => [styles.control, style, (pressed || disabled) && styles.pressed]}
  >
    <View style={[styles.circle, { backgroundColor: color }]}>{children}</View>
    <AppText numberOfLines={2} style={[styles.label, styles.wideLabel]}>
      {label}
    </AppText>
  </Pressable>
);

function Microphone({ controls, micOffLabel = '开启麦克风' }: JoinedProps) {
  const { micOn, isMutedByHost, toggleMic } = controls;
  const t = useT();
  const text = micOn ? '您正在发言' : micOffLabel;
  const Icon = micOn ? IconCallMicOn30 : IconCallMicOff30;
  return (
    <Pressable
      role="button"
      aria-label={t(isMutedByHost ? '你已被禁言' : text)}
      // The button isn't `disabled`, because pressing it tells the user why the microphone stays
      // off.
      aria-disabled={isMutedByHost}
      onPress={toggleMic}
      style={({ pressed }) => [styles.control, styles.middle, pressed && styles.pressed]}
    >
      <View style={[styles.halo, isMutedByHost && styles.muted]}>
        {ConfMetrics.micHalo.map(({ size, opacity }) => (
          <View
            key={size}
            style={[
              styles.ring,
              { borderRadius: size / 2, height: size, opacity, width: size },
              { backgroundColor: micOn ? ConfColors.on : ConfColors.haloOff },
            ]}
          />
        ))}
        <View
          style={[
            styles.microphone,
            { backgroundColor: micOn ? ConfColors.on : ConfColors.haloOff },
          ]}
        >
          <Icon size={ConfMetrics.micIcon} color={ConfColors.text} />
        </View>
      </View>
      <AppText numberOfLines={2} style={[styles.label, isMutedByHost && styles.mutedLabel]}>
        {isMutedByHost ? '静音中' : text}
      </AppText>
    </Pressable>
  );
}

const { ctl, mic, ctlLabelGap, ctlSideDrop } = ConfMetrics;
const HALO = ConfMetrics.micHalo[0].size;

const styles = StyleSheet.create({
  shade: { bottom: 0, height: 300, left: 0, pointerEvents: 'none', position: 'absolute', right: 0 },
  foot: { left: 0, pointerEvents: 'box-none', position: 'absolute', right: 0 },
  joined: { alignItems: 'flex-start', flexDirection: 'row', justifyContent: 'space-between' },
  choice: { alignSelf: 'center', flexDirection: 'row', gap: 90 },
  control: { alignItems: 'center', gap: ctlLabelGap },
  side: { marginTop: ctlSideDrop, width: ctl },
  middle: { width: HALO },
  pressed: { opacity: 0.75 },
  circle: {
    alignItems: 'center',
    borderRadius: ctl / 2,
    height: ctl,
    justifyContent: 'center',
    width: ctl,
  },
  label: { color: ConfColors.text, fontSize: 14, lineHeight: 20, textAlign: 'center' },
  /** Some labels have words that are wider than their button, such as "Verlassen" in German. */
  wideLabel: { marginHorizontal: -10, maxWidth: HALO },
  halo: { alignItems: 'center', height: HALO, justifyContent: 'center', width: HALO },
  muted: { opacity: 0.4 },
  mutedLabel: { color: ConfColors.leave },
  ring: { position: 'absolute' },
  microphone: {
    alignItems: 'center',
    borderRadius: mic / 2,
    height: mic,
    justifyContent: 'center',
    width: mic,
  },
});
