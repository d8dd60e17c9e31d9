import type { SendTranslationState } from './use-send-translation';

interface Props {
  state: SendTranslationState;
  onChangeText: (text: string) => void;
}

/** Translation is not available yet. */
export const SendTranslateBlock = (_props: Props) => null;
