import { CodedError, logFailure, messageOf } from '@/lib/errors';
import { loadOnDeviceTranslator } from '@/platform/on-device-translation';
import type { TranslateServiceKind } from './create-translate-preferences';
import { identifyLanguage } from './language-identifier';
import type { LanguageCode } from './language-names';
import { canonLangFor, checkLangs, THIRDPARTY_LANGS } from './language-support';
import { setLinksAside } from './links-aside';
import { mlkitModelCode, precheckOffline } from './offline-languages';
import { remoteTranslate } from './remote-translator';
import { enoughForeign, foreignLetters, hasLetters } from './script-classes';
import { isTraditional, toTraditional } from './traditional-converter';
import type { TranslationJob } from './translate-request';
import type { TranslationsOfMessage } from './translation-cache';

/**
 * If a text for "pralwen", the app's own translation server, has fewer characters, its language is
 * only searched among common ones. Otherwise it would often be taken for Estonian or Latvian.
 */
const SHORT_TEXT = 20;
const USUAL_LANGS = THIRDPARTY_LANGS.map(mlkitModelCode);

export interface TranslationRequest {
  text: string;
  /** The language into which to translate. Takes any spelling, "zh-TW" as well as "zh-Hant". */
  target: LanguageCode;
  kind: TranslateServiceKind;
  /** The stored translations of a message. Drafts have none. */
  kept?: TranslationsOfMessage | null;
}

export interface TranslationResult {
  /**
   * The translated text. Null if the text needs no translation, or if its language is unknown or
   * unsupported.
   */
  translation: string | null;
  /** The language of the original text. Empty if it is unknown or unsupported. */
  srcLang: LanguageCode;
}

export class TranslationError extends CodedError {
  constructor(
    /** The service that failed. */
    readonly at: TranslateServiceKind,
    code: string,
    message: string,
  ) {
    super(code, message);
  }
}

const live = {
  ...{ remoteTranslate, loadOnDeviceTranslator },
  ...{ identifyLanguage, isTraditional, toTraditional },
};

/**
 * Every translation goes through these steps:
 *
 *   text ──> translated before ───────────────────────────────────────────────> its translation
 *     └────> its language ──> unknown, unsupported, or only the wanted one ───> none
 *                       └───> a server or the device translates ────────> kept ┴> its translation
 */
export function createTranslationDispatcher(ports: typeof live = live) {
  /**
   * Identifies the language of a text. If this fails, only "thirdparty" can still translate,
   * because it identifies the language itself. For other services this throws, because otherwise
   * the text would seem to need no translation.
   */
  function identify(kind: TranslateServiceKind, text: string): Promise<LanguageCode> {
    const among = kind === 'pralwen' && text.length < SHORT_TEXT ? USUAL_LANGS : undefined;
    return ports.identifyLanguage(text, among).catch((error) => {
      if (kind !== 'thirdparty') throw new TranslationError(kind, 'ERR_UNKNOWN', messageOf(error));
      logFailure('[translate] 语种识别失败:')(error);
      return '';
    });
  }

  /**
   * Returns the language of a text. All Chinese is identified as "zh", so for users who read
   * traditional Chinese, this also checks whether the text is in traditional characters.
   */
  async function sourceOf({ kind, text, target }: TranslationRequest): Promise<LanguageCode> {
    const language = await identify(kind, text);
    if (language !== 'zh' || target !== 'zh-Hant') return language;
    const isRead = await ports.isTraditional(text).catch(logFailure('[translate] 繁体识别失败:'));
    return isRead ? target : language;
  }

  /**
   * Returns the source and target language of a request, or why it isn't translated. An unknown or
   * unsupported source becomes "auto". Only the service "thirdparty" accepts that, because it
   * identifies languages itself.
   */
  async function languagesOf(request: TranslationRequest) {
    const { kind, text, target } = request;
    const check = checkLangs(kind, (await sourceOf(request)) || 'auto', target);
    if (check.ok || check.reason === 'tgt-unsupported') return check;
    if (check.reason === 'src-unsupported') return checkLangs(kind, 'auto', target);

    // The text is mostly in the wanted language but may contain a sentence in another one.
    const foreign = foreignLetters(text, target) ?? '';
    if (!enoughForeign(foreign)) return check;
    const mixed = checkLangs(kind, await identify(kind, foreign), target);
    return mixed.ok ? mixed : check;
  }

  async function translateOnDevice({ text, src, tgt }: TranslationJob): Promise<string> {
    const translator = await ports.loadOnDeviceTranslator();
    const downloaded = await translator?.downloadedLanguages().catch(() => []);
    const [from, to] = [mlkitModelCode(src), mlkitModelCode(tgt)];
    const obstacle = precheckOffline(from, to, downloaded);
    if (!translator || obstacle) {
      const kind = obstacle?.kind ?? 'native-absent';
      throw new CodedError(kind, `离线翻译失败(${kind})`);
    }
    const translation = await translator.translate(text, from, to);
    return tgt === 'zh-Hant' ? ports.toTraditional(translation) : translation;
  }

  async function run(kind: TranslateServiceKind, job: TranslationJob) {
    try {
      if (kind === 'offline') {
        return { translation: await translateOnDevice(job), srcLang: job.src };
      }
      const { translation, detectedLang = '' } = await ports.remoteTranslate(kind, job);
      return { translation, srcLang: job.src === 'auto' ? detectedLang : job.src };
    } catch (error) {
      const { code } = Object(error) as { code?: string };
      throw new TranslationError(kind, code ?? 'ERR_UNKNOWN', messageOf(error));
    }
  }

  /** Translates a text. Fails with a `TranslationError`. */
  return async function translateOnce(request: TranslationRequest): Promise<TranslationResult> {
    const { kind, kept } = request;
    const { text, putBack } = setLinksAside(request.text);
    const target = canonLangFor(kind, request.target);
    if (!hasLetters(text)) return { translation: null, srcLang: '' };
    const known = await kept
      ?.get(kind, target)
      .catch(logFailure('[translate] 读译文缓存失败(当未命中,继续翻):'));
    if (known) return known;

    const pair = await languagesOf({ ...request, text, target });
    if (!pair.ok) {
      if (pair.reason === 'tgt-unsupported') {
        const message = `${kind} 档不支持此语种(tgt-unsupported): tgt=${target}`;
        throw new TranslationError(kind, pair.reason, message);
      }
      return { translation: null, srcLang: pair.reason === 'same-lang' ? target : '' };
    }
    const { translation, srcLang } = await run(kind, { text, src: pair.src, tgt: pair.tgt });
    const result = { translation: putBack(translation), srcLang };
    await kept?.put(kind, target, result).catch(logFailure('[translate] 译文写缓存失败(忽略):'));
    return result;
  };
}

export const translateOnce = createTranslationDispatcher();
