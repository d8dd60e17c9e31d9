import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import LanguageScreen from '@/app/language';
import TranslateChatScreen from '@/app/translate-chat';
import TranslateLangScreen from '@/app/translate-lang';
import TranslateServiceScreen from '@/app/translate-service';
import { loadOnDeviceTranslator } from '@/platform/on-device-translation';
import {
  DEFAULT_TRANSLATE_PREFS,
  type TranslatePrefs,
} from '@/services/translation/create-translate-preferences';
import {
  loadTranslatePrefs,
  patchTranslatePrefs,
} from '@/services/translation/translate-preferences';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/platform/on-device-translation', { spy: true });

const SCREENS = {
  './language.tsx': LanguageScreen,
  './translate-chat.tsx': TranslateChatScreen,
  './translate-lang.tsx': TranslateLangScreen,
  './translate-service.tsx': TranslateServiceScreen,
};

beforeAll(() => signIn(newDid('a')));
beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

async function open(address: string, prefs: Partial<TranslatePrefs> = {}) {
  await patchTranslatePrefs({ ...DEFAULT_TRANSLATE_PREFS, ...prefs });
  const screen = await openRoutes(SCREENS, address);
  return {
    screen,
    button: (name: string | RegExp) => screen.getByRole('button', { name }),
    radio: (name: string | RegExp) => screen.getByRole('radio', { name }),
  };
}

/**
 * Simulates a translator on the device. Its downloads finish when the test calls the returned
 * functions.
 */
function giveTranslator(present: string[]) {
  const arrivals = new Map<string, () => void>();
  vi.mocked(loadOnDeviceTranslator).mockResolvedValue({
    downloadedLanguages: async () => [...present],
    translate: async (text) => text,
    downloadLanguage: (model) =>
      new Promise((resolve) => {
        arrivals.set(model, () => {
          present.push(model);
          resolve();
        });
      }),
  });
  return arrivals;
}

test('what depends on a switch goes off with it', async () => {
  const { screen, button } = await open('/translate-chat', { onlyTranslation: true });
  await expect.poll(loadTranslatePrefs).toMatchObject({ onlyTranslation: false });
  const send = screen.getByRole('switch', { name: '自动翻译发出的消息' });
  expect(button(/发送确认/).query()).toBeNull();

  await send.click();
  await button(/发送确认/).click();
  await button('是').click();
  await expect.element(button(/发送确认.*是/)).toBeVisible();
  await button(/发出的消息翻译为/).click();
  await screen.getByRole('radio', { name: /English/ }).click();
  await expect.element(button(/发出的消息翻译为.*English/)).toBeVisible();
  expect(await loadTranslatePrefs()).toMatchObject({ sendLang: 'en', sendConfirm: true });

  await send.click();
  await expect.poll(loadTranslatePrefs).toMatchObject({ sendOn: false, sendConfirm: false });
});

test('a device without a translator of its own offers only the others', async () => {
  const { button, radio } = await open('/language');
  await button(/翻译服务/).click();
  await expect.element(radio(/Kelbo 翻译/)).toBeChecked();
  expect(radio(/离线翻译/).query()).toBeNull();
  await radio(/第三方翻译/).click();
  await expect.element(radio(/第三方翻译/)).toBeChecked();
  history.back();
  await expect.element(button(/翻译服务.*第三方翻译/)).toBeVisible();
});

test('a language that is missing on the device is fetched before it can be chosen', async () => {
  const arrivals = giveTranslator([]);
  const { screen, button, radio } = await open('/translate-lang', { service: 'offline' });
  await radio(/日本語/).click();
  await expect.element(screen.getByText('下载 日语 语言包')).toBeVisible();
  await button('下载').click();
  await expect.element(screen.getByText(/^下载中 \d+%$/)).toBeVisible();
  for (const model of ['zh', 'ja']) {
    await expect.poll(() => arrivals.has(model)).toBe(true);
    arrivals.get(model)?.();
  }
  await expect.element(screen.getByText('可用')).toBeVisible();

  history.back();
  await radio(/日本語/).click();
  await expect.poll(loadTranslatePrefs).toMatchObject({ translateLang: 'ja' });
});
