import { pushLog } from '@/diagnostics/push-diag-log';
import { messageOf } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { ownTextOf } from '@/services/chat/codecs/own-text';
import { shouldTranslateIncoming, type TranslatePrefs } from './create-translate-preferences';
import type { LanguageCode } from './language-names';
import { translationsOf } from './translation-cache';
import { translateOnce } from './translation-dispatcher';
import {
  bubbleTranslationView,
  isWritten,
  type TranslationState,
  type TranslationView,
} from './translation-view';

/**
 * How long to wait before a message that is translated automatically shows "translating". Most need
 * no translation or have a stored one, which is known by then.
 */
const QUIET_MS = 300;

interface Entry {
  /** The text that was translated. If the message is edited, this entry no longer applies. */
  text: string;
  isRunning: boolean;
  /** Null if the message shows no sign of a translation, for example because it needs none. */
  view: TranslationView | null;
}

export type TranslationEntries = ReadonlyMap<MessageRowId, Entry>;

const live = { translateOnce, translationsOf, pushLog };

/**
 * The translations of an open conversation. What a message shows:
 *
 *   nothing ──> translating ──> its translation
 *      └────<──────┤ no translation needed, and the user didn't ask for one
 *                  └──────────> failed ──> translating, if the user asks again
 */
export function createMessageTranslationSession(ports: typeof live = live) {
  const entries = createSnapshot<TranslationEntries>(new Map());

  const put = (id: MessageRowId, entry: Entry): void =>
    entries.set(new Map(entries.get()).set(id, entry));

  /**
   * Translates a message and shows the result. If no translation is needed, the message only shows
   * that if the user has asked for one (`isAsked`).
   */
  async function translate(message: ChatMessage, prefs: TranslatePrefs, isAsked: boolean) {
    const { id } = message;
    const text = ownTextOf(message.text);
    const entryWith = (state: TranslationState | null, isRunning = false): Entry => ({
      ...{ text, isRunning },
      view: state && bubbleTranslationView(text, state, prefs),
    });
    let entry = entryWith(isAsked ? 'translating' : null, true);
    const replace = (next: Entry): void => {
      // If the sender has edited the message meanwhile, its new text may have an entry of its own,
      // which must stay.
      if (entries.get().get(id) === entry) put(id, next);
      entry = next;
    };
    put(id, entry);
    const noticing = setTimeout(() => replace(entryWith('translating', true)), QUIET_MS);

    try {
      const { translation, srcLang } = await ports.translateOnce({
        ...{ text, target: prefs.translateLang, kind: prefs.service },
        kept: ports.translationsOf(message),
      });
      const isNew = translation !== null && translation !== text;
      const shown = isNew || isAsked ? (translation ?? text) : null;
      replace(entryWith(shown === null ? null : { translation: shown, srcLang }));
    } catch (error) {
      replace(entryWith('failed'));
      throw error;
    } finally {
      clearTimeout(noticing);
    }
  }

  /**
   * Logs the start of a translation. Not used for received messages that are translated
   * automatically, because they would push everything else out of the log.
   */
  const logStart = (path: 'receive' | 'send', kind: string, tgt: LanguageCode): void =>
    ports.pushLog('translate', 'info', '开始翻译', { ctx: { path, kind, tgt } });

  /** Logs why a translation failed and throws the error again. */
  const logged =
    (path: 'receive' | 'send', { service }: TranslatePrefs) =>
    (error: unknown) => {
      const { at = service, code = '-' } = Object(error) as { at?: string; code?: string };
      const ctx = { path, at, code, err: messageOf(error).slice(0, 180) };
      ports.pushLog('translate', 'warn', '翻译失败', { ctx });
      throw error;
    };

  return {
    entries,

    /**
     * Translates a message because the user has asked for it. Does nothing if its translation is
     * already running. Fails with a `TranslationError`.
     */
    async translate(message: ChatMessage, prefs: TranslatePrefs): Promise<void> {
      if (entryOf(entries.get(), message)?.isRunning) return;
      logStart('receive', prefs.service, prefs.translateLang);
      await translate(message, prefs, true).catch(logged('receive', prefs));
    },

    /** Translates a received message if the user has turned that on, and each text only once. */
    autoTranslate(message: ChatMessage, prefs: TranslatePrefs): void {
      if (message.fromMe || !shouldTranslateIncoming(prefs)) return;
      if (!isWritten(message) || entryOf(entries.get(), message)) return;
      translate(message, prefs, false)
        .catch(logged('receive', prefs))
        .catch(() => {});
    },

    /**
     * Translates a text that the user is about to send. Returns it unchanged if it needs no
     * translation, or if its language is unknown or unsupported. Fails with a `TranslationError`.
     */
    async translateDraft(text: string, target: LanguageCode, prefs: TranslatePrefs) {
      logStart('send', prefs.service, target);
      const request = { text, target, kind: prefs.service };
      const { translation, srcLang } = await ports
        .translateOnce(request)
        .catch(logged('send', prefs));
      return { translation: translation ?? text, srcLang };
    },
  };
}

export const entryOf = (entries: TranslationEntries, { id, text }: ChatMessage) => {
  const entry = entries.get(id);
  return entry?.text === ownTextOf(text) ? entry : undefined;
};
