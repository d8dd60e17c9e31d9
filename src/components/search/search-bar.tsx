import { StyleSheet, View } from 'react-native';
import { NAV_HEIGHT } from '@/components/ui/nav-bar';
import { SearchField } from '@/components/ui/search-field';
import { TextButton } from '@/components/ui/text-button';
import { useBackPress } from '@/hooks/use-back-press';
import { S } from '@/theme/tokens';

interface Props {
  value: string;
  onChangeText: (text: string) => void;
  placeholder: string;
  onCancel: () => void;
}

export function SearchBar({ value, onChangeText, placeholder, onCancel }: Props) {
  useBackPress(true, onCancel);
  return (
    <View style={styles.bar}>
      <SearchField
        autoFocus
        returnKeyType="search"
        value={value}
        onChangeText={onChangeText}
        placeholder={placeholder}
        style={styles.field}
      />
      <TextButton label="取消" onPress={onCancel} />
    </View>
  );
}

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: NAV_HEIGHT,
    paddingHorizontal: S.lg,
  },
  field: { flex: 1 },
});
