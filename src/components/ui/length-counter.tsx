import { C, T } from '@/theme/tokens';
import { AppText } from './app-text';

/** Shows how many of a field's `max` UTF-16 units are used. */
export const LengthCounter = ({ text, max }: { text: string; max: number }) => (
  <AppText raw style={{ ...T.tiny, color: C.textTertiary }}>{`${text.length}/${max}`}</AppText>
);
