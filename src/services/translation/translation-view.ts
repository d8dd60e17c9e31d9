import { oncePer } from '@/lib/once-per';
import type { ChatMessage } from '@/services/chat/chat-records';
import { ownTextOf } from '@/services/chat/codecs/own-text';
import { isForwardable } from '@/services/chat/view/is-forwardable';
import type { TranslatePrefs } from './create-translate-preferences';
import { type LanguageCode, languageNative } from './language-names';

/** What the bubble of a translated message shows. */
export interface TranslationView {
  /** What was written; null when only the translation is shown. */
  top: string | null;
  bottom: string | null;
  /** Between the two. */
  divider: boolean;
  status: '翻译中…' | '翻译失败' | '';
  /** The language it was translated from, as a source text. Empty when unknown. */
  from: string;
  /** The phone itself failed to translate, which a language pack may change. */
  packLink?: boolean;
}

/** In fewer words than on the screens that list them. */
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

/** How far the translation of a text has come. */
export type TranslationState =
  'translating' | 'failed' | { translation: string; srcLang: LanguageCode };

/** Of a message that somebody wrote in another language. */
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

/** Of an own message that is translated before it goes out. The same one for the same message. */
export const sentTranslationView = oncePer((message: ChatMessage): TranslationView | null => {
  const { fromMe, status, originalText, editedAt, translatedFrom = '' } = message;
  if (!fromMe) return null;
  const text = ownTextOf(message.text);
  if (status === 'translating') return untranslated(text, '翻译中…');
  if (status === 'translateFailed') return untranslated(text, '翻译失败');
  // An edit changes only what was sent, and some texts need no translation.
  const isTranslated = originalText && originalText.trim() !== text.trim() && !editedAt;
  return isTranslated ? translated(originalText, text, translatedFrom) : null;
});

/** Whether somebody wrote it: the app words calls, and names pictures and cards. */
export const isWritten = (message: ChatMessage): boolean =>
  isForwardable(message) && ownTextOf(message.text).trim() !== '';

/** Some show their translation already. */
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
