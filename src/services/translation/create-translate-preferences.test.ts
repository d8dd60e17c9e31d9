import { expect, test, vi } from 'vitest';
import {
  createTranslatePreferences,
  DEFAULT_TRANSLATE_PREFS,
} from './create-translate-preferences';

/** By default, messages are translated into the app's language. */
const DEFAULTS = { ...DEFAULT_TRANSLATE_PREFS, translateLang: 'fr' };

function setUp(stored: unknown = null) {
  const kv = { stored };
  const kvGet = vi.fn(async () => kv.stored);
  const kvSet = async (_: string, stored: unknown) => void Object.assign(kv, { stored });
  return { kv, kvGet, ...createTranslatePreferences({ kvGet, kvSet, currentLocale: () => 'fr' }) };
}

test('what was never chosen has a default, and a change leaves the rest alone', async () => {
  expect(await setUp().loadTranslatePrefs()).toEqual(DEFAULTS);
  const { kv, patchTranslatePrefs } = setUp({ service: 'offline', later: 1 });
  await Promise.all([
    patchTranslatePrefs({ sendOn: true }),
    patchTranslatePrefs({ sendLang: 'en' }),
  ]);
  const chosen = { service: 'offline', later: 1, sendOn: true, sendLang: 'en' };
  expect(kv.stored).toEqual(chosen);
  expect(await patchTranslatePrefs({})).toEqual({ ...DEFAULTS, ...chosen });
});

test('what can’t be read is replaced only when it is damaged', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { kv, kvGet, loadTranslatePrefs, patchTranslatePrefs } = setUp({ sendLang: 'en' });
  kvGet.mockRejectedValueOnce(new Error('locked')).mockRejectedValueOnce(new Error('locked'));
  expect(await loadTranslatePrefs()).toEqual(DEFAULTS);
  await expect(patchTranslatePrefs({ sendOn: true })).rejects.toThrow('locked');
  expect(kv.stored).toEqual({ sendLang: 'en' });

  kvGet.mockRejectedValueOnce(new SyntaxError('no JSON'));
  await patchTranslatePrefs({ sendOn: true });
  expect(kv.stored).toEqual({ sendOn: true });
});
