import type { ReactNode } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { IconSpinnerRing26 } from '@/components/icons/icon-spinner-ring-26';
import { TurningBox } from './turning-box';

const TURN_MS = 1200;

interface Props {
  size?: number;
  color?: string;
  style?: StyleProp<ViewStyle>;
  /** Replaces the ring by another picture, which then turns in its place. */
  children?: ReactNode;
}

export function LoadingRing({ size = 26, color, style, children }: Props) {
  return (
    <TurningBox size={size} period={TURN_MS} style={style}>
      {children ?? <IconSpinnerRing26 size={size} color={color} />}
    </TurningBox>
  );
}
