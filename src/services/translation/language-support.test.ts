import { expect, test } from 'vitest';
import { languageName } from './language-names';
import { canonLangFor, checkLangs, isSupported, langsForKind } from './language-support';
import { mlkitModelCode, precheckOffline } from './offline-languages';

test('each service has its own spelling of a language', () => {
  expect(canonLangFor('pralwen', ' PT-pt ')).toBe('pt-BR');
  expect(canonLangFor('offline', 'pt-BR')).toBe('pt');
  for (const kind of ['thirdparty', 'offline'] as const) {
    expect(canonLangFor(kind, 'zh-TW')).toBe('zh-Hant');
  }
  expect(canonLangFor('pralwen', 'zh')).toBe('zh-Hans');
  expect(mlkitModelCode('zh-Hant')).toBe('zh');
});

test.each([
  ['pralwen', 'zh', 'zh-CN', 'same-lang'],
  ['pralwen', 'auto', 'en', 'src-unsupported'],
  ['pralwen', '', 'en', 'src-unsupported'],
  ['thirdparty', 'en', 'nl', 'tgt-unsupported'],
  ['thirdparty', 'nl', 'en', 'src-unsupported'],
  ['offline', 'en', 'fil', 'tgt-unsupported'],
] as const)('%s: from "%s" to "%s" is %s', (kind, src, tgt, reason) => {
  expect(checkLangs(kind, src, tgt)).toEqual({ ok: false, reason });
});

test('pairs that can be translated', () => {
  expect(checkLangs('thirdparty', 'auto', 'es')).toEqual({ ok: true, src: 'auto', tgt: 'es-419' });
  expect(checkLangs('offline', 'zh', 'zh-Hant')).toEqual({ ok: true, src: 'zh', tgt: 'zh-Hant' });
  for (const kind of ['pralwen', 'thirdparty', 'offline'] as const) {
    expect(langsForKind(kind).filter((code) => !isSupported(kind, code))).toEqual([]);
  }
});

test('languages are named, variants like their language', () => {
  expect(languageName('pt-BR')).toEqual({ native: 'Português', secondary: '葡萄牙语' });
  expect(languageName('zh-TW').native).toBe('简体中文');
  expect(languageName('constructor').native).toBe('constructor');
});

test('says what the device lacks', () => {
  expect(precheckOffline('en', 'ja', undefined)).toEqual({ kind: 'native-absent' });
  expect(precheckOffline('en', 'xx', ['en'])).toEqual({ kind: 'unsupported', lang: 'xx' });
  expect(precheckOffline('en', 'ja', [])).toEqual({ kind: 'missing-pack', langs: ['en', 'ja'] });
  expect(precheckOffline('en', 'ja', ['ja', 'en'])).toBeNull();
});
