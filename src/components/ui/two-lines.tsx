import { type StyleProp, StyleSheet, type TextStyle, View, type ViewStyle } from 'react-native';
import { S } from '@/theme/tokens';
import { AppText } from './app-text';

interface Props {
  title: string;
  sub?: string | null;
  /** Largest number of lines for the text below the name. */
  subLines?: number;
  titleStyle: StyleProp<TextStyle>;
  subStyle: StyleProp<TextStyle>;
  style?: StyleProp<ViewStyle>;
}

/** A name with a smaller text below it. Neither is translated. */
export const TwoLines = ({ title, sub, subLines = 1, titleStyle, subStyle, style }: Props) => (
  <View style={[styles.texts, style]}>
    <AppText raw numberOfLines={1} style={titleStyle}>
      {title}
    </AppText>
    {sub ? (
      <AppText raw numberOfLines={subLines} style={subStyle}>
        {sub}
      </AppText>
    ) : null}
  </View>
);

const styles = StyleSheet.create({ texts: { flex: 1, gap: S.xxs, minWidth: 0 } });
