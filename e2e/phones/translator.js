const KNOWN = ['input', 'sourceLangCode', 'targetLangCode', 'requiresWifi'];

/**
 * Replaces Android's translator. It behaves as if there was no Wi-Fi, so downloads that require it
 * never end.
 */
export function createTranslator(slow) {
  /** The downloaded languages. Every model translates from and to English. */
  const models = new Set(['en']);

  return {
    translateTask: slow((request) => {
      const unknown = Object.keys(request).filter((name) => !KNOWN.includes(name));
      if (unknown.length > 0) throw new TypeError(`The translator doesn't know ${unknown}`);
      const { input, sourceLangCode, targetLangCode, requiresWifi = false } = request;
      const languages = [sourceLangCode, targetLangCode];
      if (typeof input !== 'string' || languages.some((code) => !/^[a-z]{2}$/.test(code)))
        throw new TypeError(`Invalid input or language: ${JSON.stringify(request)}`);

      const missing = languages.filter((code) => !models.has(code));
      if (missing.length > 0 && requiresWifi) return new Promise(() => {});
      for (const code of missing) models.add(code);
      return {
        translatedTexts: `${input} [${languages.join(' → ')}]`,
        sourceLanguage: sourceLangCode,
        targetLanguage: targetLangCode,
      };
    }),
  };
}
