import type { ReactNode } from 'react';
import { goBack } from '@/navigation/go-back';
import { C } from '@/theme/tokens';
import { Screen } from './screen';
import { TextButton } from './text-button';

interface Props {
  title: string;
  /** Whether there are changes to save, and no save is running. */
  canSave: boolean;
  onSave: () => void;
  children: ReactNode;
}

/** A page on which the user changes something, and then saves or drops the changes. */
export const EditScreen = ({ title, canSave, onSave, children }: Props) => (
  <Screen
    title={title}
    left={<TextButton label="取消" color={C.textSlate} onPress={goBack} />}
    right={<TextButton label="完成" disabled={!canSave} onPress={onSave} />}
  >
    {children}
  </Screen>
);
