import { requireOptionalNativeModule } from 'expo';
import type { TranslationTaskRequest, TranslationTaskResult } from 'expo-translate-text';
import { limitTime } from '@/lib/limit-time';
import { createQueue } from '@/lib/queue';
import { keyValue } from './storage/key-value';

/** Translates without a server. The languages are named by the codes of the translation models. */
export interface OnDeviceTranslator {
  /** The languages whose models are on the phone. */
  downloadedLanguages(): Promise<string[]>;
  translate(text: string, source: string, target: string): Promise<string>;
  /** Resolves when the model is on the phone, but on some phones only much later. */
  downloadLanguage(language: string): Promise<void>;
}

interface TranslatorModule {
  /** Downloads missing models of the two languages first. */
  translateTask(request: TranslationTaskRequest): Promise<TranslationTaskResult>;
}

/** All models translate to and from English, so English needs no model of its own. */
const PIVOT = 'en';
/**
 * The translation package can't list the models on the phone, so the app notes which ones it has
 * fetched.
 */
const MODELS_KEY = 'translation.models';
/**
 * The time limit for a translation. It usually takes seconds, but a model that was deleted from the
 * phone has to be downloaded again.
 */
const TRANSLATION_MS = 60_000;

/** `null` in browsers and on iPhones. The translation package is only part of the Android app. */
export async function loadOnDeviceTranslator(): Promise<OnDeviceTranslator | null> {
  const module = requireOptionalNativeModule<TranslatorModule>('ExpoTranslateText');
  return module && createOnDeviceTranslator(module);
}

const inTurn = createQueue();

function createOnDeviceTranslator({ translateTask }: TranslatorModule): OnDeviceTranslator {
  const run = async (request: TranslationTaskRequest) =>
    String((await translateTask(request)).translatedTexts);

  async function downloadedLanguages(): Promise<string[]> {
    const noted = (await keyValue.getItem(MODELS_KEY)) ?? '';
    return [PIVOT, ...noted.split(' ').filter(Boolean)];
  }

  return {
    downloadedLanguages,

    translate(input, sourceLangCode, targetLangCode) {
      // The two Chinese scripts share one model, so there is none that translates between them.
      if (sourceLangCode === targetLangCode) return Promise.resolve(input);
      // A missing model is downloaded only by Wi-Fi, because the user hasn't agreed to use mobile
      // data.
      const request = { input, sourceLangCode, targetLangCode, requiresWifi: true };
      return limitTime(run(request), TRANSLATION_MS, () => new Error('The translator is silent.'));
    },

    async downloadLanguage(language) {
      if (language === PIVOT) return;
      await run({ input: 'yes', sourceLangCode: PIVOT, targetLangCode: language });
      await inTurn(async () => {
        const [, ...noted] = await downloadedLanguages();
        await keyValue.setItem(MODELS_KEY, [...new Set([...noted, language])].join(' '));
      });
    },
  };
}
