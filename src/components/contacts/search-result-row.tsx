import { StyleSheet } from 'react-native';
import { TwoLines } from '@/components/ui/two-lines';
import type { Did } from '@/lib/did';
import { C, T } from '@/theme/tokens';
import { PersonRow } from './person-row';

interface Props {
  did: Did;
  name: string;
  /** A second line to tell the person apart from others. */
  sub?: string | null;
  avatarRef?: string;
  divider?: boolean;
  disabled?: boolean;
  onPress?: () => void;
}

/** A person in the results of a search or in a list. */
export function SearchResultRow({
  did,
  name,
  sub,
  avatarRef,
  divider = true,
  disabled = false,
  onPress,
}: Props) {
  return (
    <PersonRow
      avatar={{ did, avatarRef }}
      disabled={disabled || !onPress}
      divider={divider}
      onPress={onPress}
    >
      <TwoLines title={name} sub={sub} titleStyle={styles.name} subStyle={styles.sub} />
    </PersonRow>
  );
}

const styles = StyleSheet.create({
  name: { ...T.itemTitle, color: C.ink },
  sub: { ...T.caption, color: C.textSecondary },
});
