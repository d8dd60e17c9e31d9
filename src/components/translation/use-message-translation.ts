import type { MessageRowId } from '@/services/chat/chat-records';
import type { TranslationView } from '@/services/translation/translation-view';

/** What the composer reads of the identity's translation preferences. */
export interface TranslatePrefs {
  /** Drafts are translated before they go out. */
  sendOn: boolean;
  /** The user sees the translation first. */
  sendConfirm: boolean;
  sendLang: string;
}

interface MessageTranslation {
  /** Null until they are loaded. */
  prefs: TranslatePrefs | null;
  viewFor(id: MessageRowId, text: string): TranslationView | undefined;
  translate(id: MessageRowId, text: string): void;
  /** For every message that comes into view: the user may want to read all in one language. */
  autoTranslate(id: MessageRowId, text: string, fromMe: boolean): void;
  translateDraft(text: string, language: string): Promise<{ translation: string; srcLang: string }>;
}

const NOT_AVAILABLE: MessageTranslation = {
  prefs: null,
  viewFor: () => undefined,
  translate() {},
  autoTranslate() {},
  translateDraft: () => Promise.reject(new Error('Translation is not available yet.')),
};

/** Translation is not available yet, so the preferences never load. */
export const useMessageTranslation = (_onTooLong: () => void): MessageTranslation => NOT_AVAILABLE;
