import type { CallType } from '@/theme/call-design';
import { FontFamily } from '@/theme/tokens';

export const callFont = ({ size, lh, weight }: (typeof CallType)[keyof typeof CallType]) => ({
  fontFamily: FontFamily[weight],
  fontSize: size,
  lineHeight: lh,
});
