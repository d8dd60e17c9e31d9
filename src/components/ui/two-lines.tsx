import { type StyleProp, StyleSheet, type TextStyle, View, type ViewStyle } from 'react-native';
import { S } from '@/theme/tokens';
import { AppText } from './app-text';

interface Props {
  title: string;
  sub?: string | null;
  titleStyle: StyleProp<TextStyle>;
  subStyle: StyleProp<TextStyle>;
  style?: StyleProp<ViewStyle>;
}

/** A name, and below it what else there is to say. Both are shown as they are, in a line each. */
export const TwoLines = ({ title, sub, titleStyle, subStyle, style }: Props) => (
  <View style={[styles.texts, style]}>
    <AppText raw numberOfLines={1} style={titleStyle}>
      {title}
    </AppText>
    {sub ? (
      <AppText raw numberOfLines={1} style={subStyle}>
        {sub}
      </AppText>
    ) : null}
  </View>
);

const styles = StyleSheet.create({ texts: { flex: 1, gap: S.xxs, minWidth: 0 } });
