import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { LanguageCode } from './language-names';

/**
 * "pralwen" is the app's own translation server, "thirdparty" a proxy to other services, and
 * "offline" the device itself.
 */
export type TranslateServiceKind = 'pralwen' | 'thirdparty' | 'offline';

/** The translation settings. All identities on the device share them. */
export interface TranslatePrefs {
  service: TranslateServiceKind;
  /** The language into which received messages are translated. */
  translateLang: LanguageCode;
  /** Whether received messages are translated automatically when they are shown. */
  receiveOn: boolean;
  /** Whether the translation replaces the original text instead of standing below it. */
  onlyTranslation: boolean;
  /** Whether the user's own messages are translated before they are sent. */
  sendOn: boolean;
  sendLang: LanguageCode;
  /** Whether the user sees the translation and confirms it before it is sent. */
  sendConfirm: boolean;
}

/**
 * The settings that apply until the user changes them. `translateLang` is an exception: once the
 * stored settings are loaded, it defaults to the app's language.
 */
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
  /** The language that the app is shown in. */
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
    /** Gives the default settings if the stored ones can't be read. */
    loadTranslatePrefs: async (): Promise<TranslatePrefs> =>
      withDefaults(await kvGet(KEY).catch(logFailure('[translate-prefs] 读取失败,用默认值:'))),

    /** Changes some of the settings. Resolves to all of them once the change is stored. */
    patchTranslatePrefs: (patch: Partial<TranslatePrefs>): Promise<TranslatePrefs> =>
      inTurn(async () => {
        // If the stored settings can't be read, the change fails, because it would overwrite them.
        // Only damaged settings are replaced.
        const stored = await kvGet(KEY).catch(nothingIfDamaged);
        // The defaults aren't stored: as long as the user has chosen no language, the app's
        // language applies, even if it changes later.
        const chosen = { ...(stored as Partial<TranslatePrefs> | null | undefined), ...patch };
        await kvSet(KEY, chosen);
        return withDefaults(chosen);
      }),
  };
}

export const shouldTranslateIncoming = ({ receiveOn, translateLang }: TranslatePrefs): boolean =>
  receiveOn && translateLang !== '';

export const shouldTranslateOutgoing = ({ sendOn, sendLang }: TranslatePrefs): boolean =>
  sendOn && sendLang !== '';
