import type { StyleProp, TextStyle } from 'react-native';
import { AppText } from './app-text';

interface Props {
  children: string;
  style?: StyleProp<TextStyle>;
}

/** A line that loses its middle when it is too long, for texts that differ at their ends. */
export const MiddleCutText = ({ children, style }: Props) => (
  <AppText raw ellipsizeMode="middle" numberOfLines={1} style={style}>
    {children}
  </AppText>
);
