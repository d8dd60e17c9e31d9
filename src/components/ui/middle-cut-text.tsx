import type { StyleProp, TextStyle } from 'react-native';
import { AppText } from './app-text';

interface Props {
  children: string;
  style?: StyleProp<TextStyle>;
}

/**
 * One line of text that is shortened in its middle, for texts such as file names that differ at
 * their ends.
 */
export const MiddleCutText = ({ children, style }: Props) => (
  <AppText raw ellipsizeMode="middle" numberOfLines={1} style={style}>
    {children}
  </AppText>
);
