import type { useMessageTranslation } from './use-message-translation';

/** How far the translation of a draft is. */
export type SendTranslationState =
  { kind: 'translating' } | { kind: 'ready'; text: string; stale: boolean } | { kind: 'failed' };

export interface TranslatedDraft {
  body: string;
  originalText: string;
  translatedFrom: string;
}

interface Options {
  translateDraft: ReturnType<typeof useMessageTranslation>['translateDraft'];
  language?: string;
  /** The user sees the translation before it goes out, so sending waits for it. */
  confirm: boolean;
  off: boolean;
  onTooLong: () => void;
}

interface SendTranslation {
  state: SendTranslationState | null;
  sendLocked: boolean;
  translate(text: string): void;
  noteOriginalChanged(): void;
  editTranslation(text: string): void;
  takeForSend(): TranslatedDraft | null;
  reset(): void;
}

const NOT_AVAILABLE: SendTranslation = {
  state: null,
  sendLocked: false,
  translate() {},
  noteOriginalChanged() {},
  editTranslation() {},
  takeForSend: () => null,
  reset() {},
};

/** Translation is not available yet: every draft goes out as it was written. */
export const useSendTranslation = (_options: Options): SendTranslation => NOT_AVAILABLE;
