import { StyleSheet, View } from 'react-native';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { StateIllustration } from './state-illustration';

export const EMPTY_ART = 240;
/** Distance between picture and title, in points. */
export const EMPTY_GAP = 4;
/** Share of the free height that lies above the picture. */
export const EMPTY_TOP_FLEX = 62 / 300;

/** Fills a list or page that has nothing to show. The title says why. */
export function EmptyStateBlock({ title }: { title: string }) {
  return (
    <View style={styles.column}>
      <View style={{ flex: EMPTY_TOP_FLEX }} />
      <StateIllustration
        source={STATE_ILLUSTRATION.searchEmpty}
        size={EMPTY_ART}
        gap={EMPTY_GAP}
        resizeMode="cover"
        title={title}
        titleStyle={styles.title}
      />
      <View style={{ flex: 1 - EMPTY_TOP_FLEX }} />
    </View>
  );
}

const styles = StyleSheet.create({
  column: { alignItems: 'center', flex: 1 },
  title: { fontSize: 17, lineHeight: 20.4 },
});
