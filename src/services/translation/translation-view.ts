import { oncePer } from '@/lib/once-per';
import type { ChatMessage } from '@/services/chat/chat-records';
import { ownTextOf } from '@/services/chat/codecs/own-text';
import { isForwardable } from '@/services/chat/view/is-forwardable';
import type { TranslatePrefs } from './create-translate-preferences';
import { type LanguageCode, languageNative } from './language-names';

/** What the bubble shows for a message whose translation is running, done or failed. */
export interface TranslationView {
  /** The original text. Null if only the translation is shown. */
  top: string | null;
  bottom: string | null;
  /** Whether there is a line between the original and the translation. */
  divider: boolean;
  status: '翻译中…' | '翻译失败' | '';
  /**
   * The name of the language in which the original is written. Screens pass it through `t`. Empty
   * if the language is unknown.
   */
  from: string;
  /** Whether to link to the language packs, as a missing one may be why the translation failed. */
  packLink?: boolean;
}

/** Language names in Chinese, which the bubbles show in the app's language. */
const SHORT_NAMES: ReadonlyMap<LanguageCode, string> = new Map([
  ['zh', '中文'],
  ['zh-Hant', '繁体中文'],
  ['en', '英语'],
  ['ja', '日语'],
  ['ko', '韩语'],
  ['es', '西班牙语'],
  ['fr', '法语'],
  ['ru', '俄语'],
  ['ar', '阿拉伯语'],
  ['it', '意大利语'],
  ['th', '泰语'],
  ['vi', '越南语'],
  ['id', '印尼语'],
  ['ms', '马来语'],
  ['hi', '印地语'],
  ['de', '德语'],
  ['pt', '葡萄牙语'],
  ['tr', '土耳其语'],
]);

export type TranslationState =
  'translating' | 'failed' | { translation: string; srcLang: LanguageCode };

/**
 * What the bubble shows for a received message, or for an own one that is translated after it was
 * sent.
 */
export function bubbleTranslationView(
  original: string,
  state: TranslationState,
  { service, onlyTranslation }: Pick<TranslatePrefs, 'service' | 'onlyTranslation'>,
): TranslationView {
  if (state === 'translating') return untranslated(original, '翻译中…');
  if (state === 'failed') {
    return { ...untranslated(original, '翻译失败'), packLink: service === 'offline' };
  }
  const { translation, srcLang } = state;
  return translated(onlyTranslation ? null : original, translation, srcLang);
}

/** What the bubble shows for an own message that was translated before it was sent. */
export const sentTranslationView = oncePer((message: ChatMessage): TranslationView | null => {
  const { fromMe, status, originalText, editedAt, translatedFrom = '' } = message;
  if (!fromMe) return null;
  const text = ownTextOf(message.text);
  if (status === 'translating') return untranslated(text, '翻译中…');
  if (status === 'translateFailed') return untranslated(text, '翻译失败');
  // `originalText` is what the user typed, and `text` its translation. If they are equal, no
  // translation was needed. After an edit, they no longer belong together.
  const isTranslated = originalText && originalText.trim() !== text.trim() && !editedAt;
  return isTranslated ? translated(originalText, text, translatedFrom) : null;
});

/**
 * Whether the message is a text that a person wrote. Calls, cards and media aren't, even if they
 * have a caption.
 */
export const isWritten = (message: ChatMessage): boolean =>
  isForwardable(message) && ownTextOf(message.text).trim() !== '';

/**
 * Whether the user can have a message translated. Own messages that already show their translation
 * can't be translated again.
 */
export const canTranslate = (message: ChatMessage): boolean =>
  isWritten(message) && !sentTranslationView(message);

const untranslated = (top: string, status: TranslationView['status']): TranslationView => ({
  ...{ top, bottom: null, divider: false, from: '', status },
});

const translated = (top: string | null, bottom: string, from: LanguageCode): TranslationView => ({
  ...{ top, bottom, divider: top !== null, from: nameOf(from), status: '' },
});

function nameOf(language: LanguageCode): string {
  const name = SHORT_NAMES.get(language) ?? languageNative(language);
  return name === language ? '' : name;
}
