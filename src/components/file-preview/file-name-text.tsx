import { Platform, type StyleProp, StyleSheet, type TextStyle, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { MiddleCutText } from '@/components/ui/middle-cut-text';
import { formatFileNameForDisplay, splitFileNameDisplay } from './file-name-display';

interface Props {
  name: string;
  style?: StyleProp<TextStyle>;
  centered?: boolean;
}

/**
 * A file name on one line. If there is too little room, the name is shortened first and the
 * extension last.
 */
export function FileNameText({ name, style, centered = false }: Props) {
  const label = formatFileNameForDisplay(name);
  const { stem, qualifier, extension } = splitFileNameDisplay(label);
  return (
    <View accessible aria-label={label} style={[styles.row, centered && styles.centered]}>
      {stem !== '' && <MiddleCutText style={[style, styles.stem]}>{stem}</MiddleCutText>}
      {extension !== '' && (
        <View style={styles.ending}>
          {qualifier !== '' && (
            <AppText raw ellipsizeMode="head" numberOfLines={1} style={[style, styles.qualifier]}>
              {qualifier}
            </AppText>
          )}
          <AppText raw ellipsizeMode="head" numberOfLines={1} style={[style, styles.extension]}>
            {extension}
          </AppText>
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    flexShrink: 1,
    maxWidth: '100%',
    minWidth: 0,
    // Keeps the extension at the right end even if `supportsRTL` is turned on in `app.json`. Phones
    // could then lay out rows from right to left.
    ...Platform.select({ native: { direction: 'ltr' } }),
  },
  centered: { alignSelf: 'center' },
  stem: { flexShrink: 1, minWidth: 0 },
  ending: { flexDirection: 'row', flexShrink: 0, maxWidth: '100%' },
  qualifier: { flexShrink: 1, minWidth: 0 },
  extension: { flexShrink: 0, maxWidth: '100%' },
});
