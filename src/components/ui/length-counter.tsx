import { C, T } from '@/theme/tokens';
import { AppText } from './app-text';

/** How much of a field's room is taken, in UTF-16 units. */
export const LengthCounter = ({ text, max }: { text: string; max: number }) => (
  <AppText raw style={{ ...T.tiny, color: C.textTertiary }}>{`${text.length}/${max}`}</AppText>
);
