import type { ComponentType, ReactNode } from 'react';
import type { StyleProp, TextStyle } from 'react-native';
import { C } from '@/theme/tokens';
import { AppText, type AppTextProps } from './app-text-base';

export interface EmptyHintProps {
  children: ReactNode;
  style?: StyleProp<TextStyle>;
}

/**
 * The text in place of an empty list. It is translated only if the caller passes a text component
 * that translates.
 */
export function EmptyHintBase({
  children,
  style,
  textComponent: Hint = AppText,
}: EmptyHintProps & { textComponent?: ComponentType<AppTextProps> }) {
  return (
    <Hint
      style={[
        { color: C.textSecondary, fontSize: 14, lineHeight: 16.8, textAlign: 'center' },
        style,
      ]}
    >
      {children}
    </Hint>
  );
}
