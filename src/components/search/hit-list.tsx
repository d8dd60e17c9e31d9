import type { ReactElement } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { BoundedCell } from '@/components/ui/boundary';
import { useT } from '@/i18n/i18n';
import { hitListTitle } from '@/lib/search/hit-labels';
import { searchedList } from '@/platform/input/keyboard';
import type { MessageSearchHit } from '@/services/chat/chat-records';
import { S } from '@/theme/tokens';
import { SearchCardRow, SearchGroupTitle } from './search-rows';

interface Props {
  hits: MessageSearchHit[];
  /** The name of the conversation. */
  name: string;
  renderHit: (hit: MessageSearchHit) => ReactElement;
}

/** The matching messages of one conversation, below a title that says how many there are. */
export function HitList({ hits, name, renderHit }: Props) {
  const t = useT();
  return (
    <FlatList
      data={hits}
      keyExtractor={({ id }) => id}
      {...searchedList}
      ListHeaderComponent={
        <View style={styles.title}>
          <SearchGroupTitle>{hitListTitle(t, name, hits.length)}</SearchGroupTitle>
        </View>
      }
      CellRendererComponent={BoundedCell}
      renderItem={({ item, index }) => (
        <SearchCardRow isFirst={index === 0} isLast={index === hits.length - 1}>
          {renderHit(item)}
        </SearchCardRow>
      )}
      contentContainerStyle={styles.list}
    />
  );
}

const styles = StyleSheet.create({
  list: { paddingBottom: S.xl, paddingTop: S.sm },
  title: { paddingBottom: S.sm },
});
