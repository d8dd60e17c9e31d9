import { AppText } from './app-text';
import { EmptyHintBase, type EmptyHintProps } from './empty-hint-base';

/** The text in place of an empty list. */
export function EmptyHint(props: EmptyHintProps) {
  return <EmptyHintBase {...props} textComponent={AppText} />;
}
