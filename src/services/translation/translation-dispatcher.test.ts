import { expect, test, vi } from 'vitest';
import type { OnDeviceTranslator } from '@/platform/on-device-translation';
import { ServiceError } from '@/services/http/service-error';
import { identifyLanguage } from './language-identifier';
import { setLinksAside } from './links-aside';
import { isTraditional, toTraditional } from './traditional-converter';
import { createTranslationDispatcher, type TranslationRequest } from './translation-dispatcher';

const GERMAN = 'Wir treffen uns morgen am Bahnhof';

interface SetUp {
  device?: OnDeviceTranslator;
  identifyLanguage?: typeof identifyLanguage;
}

function setUp({ device, ...ports }: SetUp = {}) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const remoteTranslate = vi.fn(async (_kind: string, { text }: { text: string }) => ({
    translation: `<${text}>`,
    detectedLang: 'nl',
  }));
  const translateOnce = createTranslationDispatcher({
    ...{ remoteTranslate, identifyLanguage, isTraditional, toTraditional, ...ports },
    loadOnDeviceTranslator: async () => device ?? null,
  });
  return {
    remoteTranslate,
    translate: (text: string, request: Partial<TranslationRequest> = {}) =>
      translateOnce({ text, target: 'zh', kind: 'pralwen', ...request }),
  };
}

test.each([
  ['Hello', 'en'],
  ['你好', 'zh'],
  ['明日は会えますか', 'ja'],
  [GERMAN, 'de'],
  ['非常感谢 @Dan', 'zh'],
  ['Danke @Tom Smith', 'de'],
  ['👍 12:30', ''],
])('%s is "%s"', async (text, language) => {
  expect(await identifyLanguage(text)).toBe(language);
});

test('only what needs it goes to a server', async () => {
  const { translate, remoteTranslate } = setUp();
  const none = (srcLang: string) => ({ translation: null, srcLang });
  expect(await translate(' 👍 12:30 ')).toEqual(none(''));
  expect(await translate('明天见，Tom')).toEqual(none('zh-Hans'));
  expect(await translate('Zrt gfq')).toEqual(none(''));
  expect(await translate('Waar spreken we morgen af?')).toEqual(none(''));
  expect(await translate('Tot morgen')).toEqual(none(''));
  expect(remoteTranslate).not.toHaveBeenCalled();

  expect(await translate(GERMAN)).toEqual({ translation: `<${GERMAN}>`, srcLang: 'de' });
  const mixed = '他说 the deadline is tomorrow morning';
  expect(await translate(mixed)).toEqual({ translation: `<${mixed}>`, srcLang: 'en' });
  const job = { text: mixed, src: 'en', tgt: 'zh-Hans' };
  expect(remoteTranslate).toHaveBeenLastCalledWith('pralwen', job);
});

test.each([
  ['See you soon', 'en'],
  ['Buona notte', 'it'],
  ['Ja gerne', 'de'],
  ['Tamam', 'tr'],
])('few words pass for no rare language: %s', async (text, srcLang) => {
  expect(await setUp().translate(text)).toEqual({ translation: `<${text}>`, srcLang });
});

test('who reads traditional characters gets only the others translated', async () => {
  const { translate, remoteTranslate } = setUp();
  const target = 'zh-Hant';
  expect(await translate('明天見', { target })).toEqual({ translation: null, srcLang: target });
  expect(remoteTranslate).not.toHaveBeenCalled();
  expect(await translate('明天见', { target })).toMatchObject({ srcLang: 'zh-Hans' });
});

test('the proxy finds out what the app can’t tell or doesn’t know', async () => {
  const { translate, remoteTranslate } = setUp();
  for (const text of ['Zrt gfq', 'Waar spreken we morgen af?']) {
    expect(await translate(text, { kind: 'thirdparty' })).toMatchObject({ srcLang: 'nl' });
    expect(remoteTranslate).toHaveBeenLastCalledWith('thirdparty', {
      text,
      src: 'auto',
      tgt: 'zh-Hans',
    });
  }
  await expect(translate(GERMAN, { kind: 'thirdparty', target: 'nl' })).rejects.toMatchObject({
    at: 'thirdparty',
    code: 'tgt-unsupported',
  });
});

test('a translation is kept, and a store that fails costs only that', async () => {
  const { translate, remoteTranslate } = setUp();
  const kept = { get: vi.fn(), put: vi.fn() };
  kept.get.mockResolvedValueOnce({ translation: 'known', srcLang: 'de' });
  expect(await translate(GERMAN, { kept })).toEqual({ translation: 'known', srcLang: 'de' });
  expect(remoteTranslate).not.toHaveBeenCalled();

  kept.get.mockRejectedValueOnce(new Error('no such table'));
  kept.put.mockRejectedValueOnce(new Error('no such table'));
  const made = { translation: `<${GERMAN}>`, srcLang: 'de' };
  expect(await translate(GERMAN, { kept })).toEqual(made);
  expect(kept.put).toHaveBeenCalledWith('pralwen', 'zh-Hans', made);
});

test('links stay here, and come back into the translation', async () => {
  const { translate, remoteTranslate } = setUp();
  const link = 'app://join?key=c2VjcmV0';
  expect(await translate(link)).toEqual({ translation: null, srcLang: '' });
  remoteTranslate.mockImplementationOnce(async (_, { text }) => {
    expect(text).toBe('Wir treffen uns {1}，und du fährst {2} {3}');
    return { translation: '{ 2 } 你开车 {1}{1}', detectedLang: '' };
  });
  const text = `Wir treffen uns ${link}，und du fährst {0} https://a.example/b`;
  expect((await translate(text)).translation).toBe(`{0} 你开车 ${link} https://a.example/b`);
});

test.each([
  ['https://a.example/b我觉得很好', '{1}我觉得很好'],
  ['https://a.example/bデータを見て', '{1}データを見て'],
  ['https://a.example/北京/c?q=水&key=1 很好', '{1} 很好'],
])('of %s a server gets %s', (text, sent) => {
  const { text: marked, putBack } = setLinksAside(text);
  expect(marked).toBe(sent);
  expect(putBack(marked)).toBe(text);
});

test('a stranger’s text holds nobody up, however long it is', async () => {
  expect(await setUp().translate('a'.repeat(1_000_000))).toBeDefined();
});

test('a language that couldn’t be looked at is a failure, unless the service finds it out', async () => {
  const { translate } = setUp({ identifyLanguage: () => Promise.reject(new Error('offline')) });
  await expect(translate(GERMAN)).rejects.toMatchObject({ at: 'pralwen', message: 'offline' });
  expect(await translate(GERMAN, { kind: 'thirdparty' })).toMatchObject({ srcLang: 'nl' });
});

test('says which service failed, and how', async () => {
  const { translate, remoteTranslate } = setUp();
  remoteTranslate.mockRejectedValueOnce(new ServiceError('ERR_TRANSLATE_TOO_LONG', 'too long'));
  const failure = { at: 'pralwen', code: 'ERR_TRANSLATE_TOO_LONG', message: 'too long' };
  await expect(translate(GERMAN)).rejects.toMatchObject(failure);
});

test('the device translates with its packs, and writes traditional characters', async () => {
  const offline = { kind: 'offline' } as const;
  const absent = { at: 'offline', code: 'native-absent' };
  await expect(setUp().translate(GERMAN, offline)).rejects.toMatchObject(absent);

  const device = {
    downloadedLanguages: vi.fn(async () => ['de']),
    translate: vi.fn(async () => '我们头发长'),
    downloadLanguage: async () => {},
  };
  const { translate } = setUp({ device });
  await expect(translate(GERMAN, offline)).rejects.toMatchObject({ code: 'missing-pack' });

  device.downloadedLanguages.mockResolvedValue(['de', 'zh']);
  expect(await translate(GERMAN, offline)).toEqual({ translation: '我们头发长', srcLang: 'de' });
  const traditional = await translate(GERMAN, { ...offline, target: 'zh-TW' });
  expect(traditional.translation).toBe('我們頭髮長');
  expect(device.translate).toHaveBeenLastCalledWith(GERMAN, 'de', 'zh');
});
