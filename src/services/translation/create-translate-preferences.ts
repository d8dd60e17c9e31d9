import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { LanguageCode } from './language-names';

/** The app's own translation server, a proxy to others, or the device itself. */
export type TranslateServiceKind = 'pralwen' | 'thirdparty' | 'offline';

/** One record for all identities of the device. */
export interface TranslatePrefs {
  service: TranslateServiceKind;
  /** Into which received messages are translated. */
  translateLang: LanguageCode;
  /** They are translated by themselves as they come into view. */
  receiveOn: boolean;
  /** In place of what was written, not below it. */
  onlyTranslation: boolean;
  /** Drafts are translated before they go out. */
  sendOn: boolean;
  sendLang: LanguageCode;
  /** The user sees the translation of a draft first. */
  sendConfirm: boolean;
}

/** Until they are loaded. */
export const DEFAULT_TRANSLATE_PREFS: Readonly<TranslatePrefs> = {
  service: 'pralwen',
  translateLang: 'zh',
  receiveOn: false,
  onlyTranslation: false,
  sendOn: false,
  sendLang: 'zh',
  sendConfirm: false,
};

const KEY = 'translate.prefs.v1';

interface TranslatePreferencesPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  /** The app's own, which its user reads. */
  currentLocale(): LanguageCode;
}

export function createTranslatePreferences({
  kvGet,
  kvSet,
  currentLocale,
}: TranslatePreferencesPorts) {
  const inTurn = createQueue();

  const withDefaults = (stored: unknown): TranslatePrefs => ({
    ...DEFAULT_TRANSLATE_PREFS,
    translateLang: currentLocale(),
    ...(stored as Partial<TranslatePrefs> | null | undefined),
  });

  return {
    /** Never fails. */
    loadTranslatePrefs: async (): Promise<TranslatePrefs> =>
      withDefaults(await kvGet(KEY).catch(logFailure('[translate-prefs] 读取失败,用默认值:'))),

    /** Gives the whole record once the change is written. */
    patchTranslatePrefs: (patch: Partial<TranslatePrefs>): Promise<TranslatePrefs> =>
      inTurn(async () => {
        // What can't be read now may still be there, and must not be overwritten.
        const stored = await kvGet(KEY).catch(nothingIfDamaged);
        // Not the defaults: who never chose a language reads in the app's, also in its next one.
        const chosen = { ...(stored as Partial<TranslatePrefs> | null | undefined), ...patch };
        await kvSet(KEY, chosen);
        return withDefaults(chosen);
      }),
  };
}

/** Whether received messages are translated by themselves. */
export const shouldTranslateIncoming = ({ receiveOn, translateLang }: TranslatePrefs): boolean =>
  receiveOn && translateLang !== '';

export const shouldTranslateOutgoing = ({ sendOn, sendLang }: TranslatePrefs): boolean =>
  sendOn && sendLang !== '';
