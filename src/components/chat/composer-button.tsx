import { LinearGradient } from 'expo-linear-gradient';
import type { ComponentProps, ReactNode } from 'react';
import { type PressableProps, StyleSheet } from 'react-native';
import { Pressable } from '@/platform/views/pressable';
import { BUBBLE_SHADOW_THEIRS } from '@/theme/bubble-metrics';
import { C, G } from '@/theme/tokens';
import { CHAT_KEYBOARD_PROTECTED } from './chat-keyboard-ids';
import { PressGlow } from './press-glow';

const SIDE = 48;
const GLOW = 68;

interface Props extends Pick<PressableProps, 'disabled' | 'hitSlop' | 'onPress' | 'testID'> {
  /** Has to be unique among the composer's buttons. */
  id: string;
  /** The button's name for screen readers. */
  label: string;
  children: ReactNode;
}

/** A white round button. */
export const ComposerToggle = ({ id, label, children, ...press }: Props) => (
  <Pressable
    aria-label={label}
    hitSlop={6}
    id={`${CHAT_KEYBOARD_PROTECTED}-${id}`}
    role="button"
    style={({ pressed }) => [styles.circle, styles.toggle, pressed && styles.pressed]}
    {...press}
  >
    {children}
  </Pressable>
);

interface ActionProps extends Props {
  gradient: Pick<ComponentProps<typeof LinearGradient>, 'colors' | 'locations' | 'start' | 'end'>;
  glows?: boolean;
}

/** A coloured round button for the main action, such as sending. */
export const ComposerAction = ({
  id,
  label,
  gradient,
  glows = false,
  children,
  ...press
}: ActionProps) => (
  <Pressable
    aria-label={label}
    hitSlop={6}
    id={`${CHAT_KEYBOARD_PROTECTED}-${id}`}
    role="button"
    style={press.disabled && styles.disabled}
    {...press}
  >
    {({ pressed }) => (
      <>
        {glows && pressed && <PressGlow size={GLOW} style={styles.glow} />}
        <LinearGradient {...gradient} style={[styles.circle, pressed && styles.pressed]}>
          {children}
        </LinearGradient>
      </>
    )}
  </Pressable>
);

export const SEND_GRADIENT = {
  colors: [C.brandFrom, C.brandTo],
  start: { x: 0, y: 0 },
  end: { x: 1, y: 1 },
} as const;
export const RECORD_GRADIENT = G.button;

const styles = StyleSheet.create({
  circle: {
    alignItems: 'center',
    borderRadius: SIDE / 2,
    height: SIDE,
    justifyContent: 'center',
    width: SIDE,
  },
  toggle: { backgroundColor: C.white, boxShadow: BUBBLE_SHADOW_THEIRS },
  pressed: { opacity: 0.85 },
  disabled: { opacity: 0.55, transform: [{ scale: 0.86 }] },
  glow: { left: (SIDE - GLOW) / 2, position: 'absolute', top: (SIDE - GLOW) / 2 },
});
