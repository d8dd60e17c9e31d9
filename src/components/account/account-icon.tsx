import { IconApple20, IconGoogle20 } from '@/components/icons';

interface Props {
  /** How the user signs in. "apple" shows Apple's mark, any other value Google's logo. */
  method?: string;
  size: number;
  /** The colour of Apple's mark. Google's logo keeps its own colours. */
  color?: string;
}

/** The logo of the Google or Apple account with which somebody signs in. */
export const AccountIcon = ({ method, size, color }: Props) =>
  method === 'apple' ? <IconApple20 size={size} color={color} /> : <IconGoogle20 size={size} />;
