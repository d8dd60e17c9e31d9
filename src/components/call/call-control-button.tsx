import type { ReactNode } from 'react';
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { CallColors, CallMetrics } from '@/theme/call-design';

const TONES = {
  normal: CallColors.ctlBg,
  on: CallColors.ctlOn,
  hangup: CallColors.hangup,
  answer: CallColors.answer,
};

interface Props {
  tone?: keyof typeof TONES;
  /** Replaces the grey background of the tone "normal". */
  normalBg?: string;
  /** Whether the "answer" button has a halo. */
  halo?: boolean;
  onPress?: () => void;
  disabled?: boolean;
  'aria-label': string;
  /**
   * Whether the microphone, camera or loudspeaker that the button switches is on. Leave it out if
   * the label says so.
   */
  'aria-checked'?: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

export function CallControlButton({
  tone = 'normal',
  normalBg = TONES.normal,
  halo = true,
  style,
  children,
  ...button
}: Props) {
  const backgroundColor = tone === 'normal' ? normalBg : TONES[tone];
  const hasHalo = tone === 'answer' && halo;
  return (
    <View style={[hasHalo && styles.haloBox, style]}>
      {hasHalo &&
        CallMetrics.answerHalo.map(({ size, opacity }) => (
          <View
            key={size}
            style={[
              styles.halo,
              {
                borderRadius: size / 2,
                height: size,
                inset: (HALO - size) / 2,
                opacity,
                width: size,
              },
            ]}
          />
        ))}
      <Pressable
        role={button['aria-checked'] === undefined ? 'button' : 'switch'}
        {...button}
        style={({ pressed }) => [styles.button, { backgroundColor }, pressed && styles.pressed]}
      >
        {children}
      </Pressable>
    </View>
  );
}

const HALO = CallMetrics.answerHalo[0].size;

const styles = StyleSheet.create({
  haloBox: { alignItems: 'center', height: HALO, justifyContent: 'center', width: HALO },
  halo: { backgroundColor: CallColors.answer, pointerEvents: 'none', position: 'absolute' },
  button: {
    alignItems: 'center',
    borderRadius: CallMetrics.ctlSize / 2,
    height: CallMetrics.ctlSize,
    justifyContent: 'center',
    width: CallMetrics.ctlSize,
  },
  pressed: { opacity: 0.75 },
});
