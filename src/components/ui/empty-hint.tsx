import { AppText } from './app-text';
import { EmptyHintBase, type EmptyHintProps } from './empty-hint-base';

/** Stands in an empty list. */
export function EmptyHint(props: EmptyHintProps) {
  return <EmptyHintBase {...props} textComponent={AppText} />;
}
