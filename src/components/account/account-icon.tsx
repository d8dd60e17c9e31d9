import { IconApple20, IconGoogle20 } from '@/components/icons';

interface Props {
  /** Every method other than Apple is drawn as Google. */
  method?: string;
  size: number;
  /** The colour of Apple's mark. Google's logo keeps its own colours. */
  color?: string;
}

/** The logo of the Google or Apple account with which somebody signs in. */
export const AccountIcon = ({ method, size, color }: Props) =>
  method === 'apple' ? <IconApple20 size={size} color={color} /> : <IconGoogle20 size={size} />;
