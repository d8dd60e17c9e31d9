import { StyleSheet, View } from 'react-native';
import { IconChevronRight18 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { SearchField } from '@/components/ui/search-field';
import { TextButton } from '@/components/ui/text-button';
import { useT } from '@/i18n/i18n';
import { C, S, T } from '@/theme/tokens';
import { BUTTON_SIDE, FLOATING, HeaderRow, RoundButton } from './preview-header';
import type { DocumentView } from './use-document-view';

interface FieldProps {
  view: DocumentView;
  onCancel: () => void;
}

/** Replaces the header during a search. */
export const PreviewSearchField = ({ view, onCancel }: FieldProps) => (
  <HeaderRow>
    <SearchField
      autoFocus
      onChangeText={view.search}
      placeholder="搜索"
      returnKeyType="search"
      style={styles.field}
      value={view.query}
      variant="pill"
    />
    <TextButton label="取消" onPress={onCancel} />
  </HeaderRow>
);

/** Shows the number of the selected hit, with buttons to the previous and the next one. */
export function PreviewSearchResults({ view, bottom }: { view: DocumentView; bottom: number }) {
  const t = useT();
  const { current, total } = view.result;
  const buttons = [
    { label: t('上一个'), delta: -1, turn: styles.up },
    { label: t('下一个'), delta: 1, turn: styles.down },
  ] as const;
  return (
    <View style={[styles.results, { bottom }]}>
      <AppText raw role="status" numberOfLines={1} style={styles.count}>
        {t('第 {current} / {total} 个结果', { current, total })}
      </AppText>
      {buttons.map(({ label, delta, turn }) => (
        <RoundButton
          key={label}
          label={label}
          disabled={total === 0}
          onPress={() => view.moveBy(delta)}
        >
          <View style={turn}>
            <IconChevronRight18 color={C.ink} />
          </View>
        </RoundButton>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  field: { flex: 1 },
  results: {
    ...FLOATING,
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: BUTTON_SIDE / 2 + 1,
    flexDirection: 'row',
    left: S.lg,
    paddingLeft: S.lg,
    position: 'absolute',
    right: S.lg,
  },
  count: { ...T.caption, color: C.textSecondary, flex: 1 },
  up: { transform: [{ rotate: '-90deg' }] },
  down: { transform: [{ rotate: '90deg' }] },
});
