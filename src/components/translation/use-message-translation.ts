import { useState, useSyncExternalStore } from 'react';
import type { ChatMessage } from '@/services/chat/chat-records';
import type { TranslatePrefs } from '@/services/translation/create-translate-preferences';
import type { LanguageCode } from '@/services/translation/language-names';
import { loadTranslatePrefs } from '@/services/translation/translate-preferences';
import {
  createMessageTranslationSession,
  entryOf,
} from '@/services/translation/translation-session';
import { isDefaultTranslationTooLong } from '@/services/translation/translation-too-long';
import { sentTranslationView, type TranslationView } from '@/services/translation/translation-view';
import { useTranslatePrefs } from './use-translate-prefs';

export type MessageTranslation = ReturnType<typeof useMessageTranslation>;

/** The translations of a conversation's messages. They are kept as long as it is open. */
export function useMessageTranslation(onTooLong: () => void) {
  const [session] = useState(() => createMessageTranslationSession());
  const entries = useSyncExternalStore(session.entries.subscribe, session.entries.get);
  const { prefs } = useTranslatePrefs();

  const known = async (): Promise<TranslatePrefs> => prefs ?? loadTranslatePrefs();

  return {
    /** The user's translation settings. Undefined until they are loaded. */
    prefs,

    /**
     * The translation to show for a message. The object stays the same until the message or its
     * translation changes, so that list rows aren't drawn again without need.
     */
    viewFor: (message: ChatMessage): TranslationView | undefined =>
      sentTranslationView(message) ?? entryOf(entries, message)?.view ?? undefined,

    translate: async (message: ChatMessage): Promise<void> =>
      session.translate(message, await known()).catch((error) => {
        if (isDefaultTranslationTooLong(error)) onTooLong();
      }),

    /**
     * Must be called for every message that comes into view. It translates the message only if the
     * user has chosen to read all messages in one language.
     */
    autoTranslate: (message: ChatMessage): void => {
      if (prefs) session.autoTranslate(message, prefs);
    },

    translateDraft: async (text: string, language: LanguageCode) =>
      session.translateDraft(text, language, await known()),
  };
}
