import { requireOptionalNativeModule } from 'expo';
import type { TranslationTaskRequest, TranslationTaskResult } from 'expo-translate-text';
import { limitTime } from '@/lib/limit-time';
import { createQueue } from '@/lib/queue';
import { keyValue } from './storage/key-value';

/** A translator that works without any server. It names languages by the codes of its models. */
export interface OnDeviceTranslator {
  /** The models that are there. */
  downloadedLanguages(): Promise<string[]>;
  translate(text: string, source: string, target: string): Promise<string>;
  /** Resolves when the model is there, though on some phones much later. */
  downloadLanguage(language: string): Promise<void>;
}

interface TranslatorModule {
  /** Fetches the models of both languages first, if they aren't on the phone. */
  translateTask(request: TranslationTaskRequest): Promise<TranslationTaskResult>;
}

/** All models translate into and out of English, which therefore needs none. */
const PIVOT = 'en';
/** The package can't list the models on the phone, so the app notes which ones it has fetched. */
const MODELS_KEY = 'translation.models';
/** A text takes seconds. Only a model that has vanished from the phone keeps the package longer. */
const TRANSLATION_MS = 60_000;

/** Null in browsers and on iPhones, where no package offers this. */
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
      // Between the two Chinese scripts there is one model only.
      if (sourceLangCode === targetLangCode) return Promise.resolve(input);
      // Nobody has agreed to download a missing model with mobile data.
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
