import { IconApple20, IconGoogle20 } from '@/components/icons';
import { C } from '@/theme/tokens';

/** Of the account with which somebody signs in. Whatever isn't Apple is Google. */
export const AccountIcon = ({ method, size }: { method?: string; size: number }) =>
  method === 'apple' ? (
    <IconApple20 size={size} color={C.textSlate} />
  ) : (
    <IconGoogle20 size={size} />
  );
