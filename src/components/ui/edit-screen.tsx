import type { ReactNode } from 'react';
import { goBack } from '@/navigation/go-back';
import { C } from '@/theme/tokens';
import { Screen } from './screen';
import { TextButton } from './text-button';

interface Props {
  title: string;
  /** There is something to keep, and it isn't being kept already. */
  canSave: boolean;
  onSave: () => void;
  children: ReactNode;
}

/** A page on which something is changed, and then kept or dropped. */
export const EditScreen = ({ title, canSave, onSave, children }: Props) => (
  <Screen
    title={title}
    left={<TextButton label="取消" color={C.textSlate} onPress={goBack} />}
    right={<TextButton label="完成" disabled={!canSave} onPress={onSave} />}
  >
    {children}
  </Screen>
);
