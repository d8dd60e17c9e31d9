import { IconApple20, IconGoogle20 } from '@/components/icons';

interface Props {
  /** Whatever isn't Apple is Google. */
  method?: string;
  size: number;
  /** Of Apple's mark; Google's has its own colours. */
  color?: string;
}

/** Of the account with which somebody signs in. */
export const AccountIcon = ({ method, size, color }: Props) =>
  method === 'apple' ? <IconApple20 size={size} color={color} /> : <IconGoogle20 size={size} />;
