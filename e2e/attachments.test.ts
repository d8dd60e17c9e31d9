import { expect } from 'vitest';
import { WAIT_MS } from '../test/patience.ts';
import type { Phone } from './browser-phone.ts';
import { join } from './headless/person.ts';
import { test } from './kit.ts';

const SLOW = { timeout: WAIT_MS };

interface ChosenFile {
  name: string;
  mimeType: string;
  buffer: Buffer;
}

/** Presses the button that opens the file dialog, and chooses files there. */
async function choose(phone: Phone, button: string, files: ChosenFile[]): Promise<void> {
  const { page } = phone;
  // The page is offline, because the app must open the file dialog without loading a script first:
  // browsers block a dialog that opens too long after the press.
  await page.context().setOffline(true);
  const [dialog] = await Promise.all([page.waitForEvent('filechooser'), phone.press(button)]);
  await page.context().setOffline(false);
  await dialog.setFiles(files);
}

test('what is spoken, seen and written elsewhere goes out from a conversation', async ({
  openPhone,
  startPhone,
}) => {
  const ada = await openPhone('ada');
  const { page } = ada;
  await page.context().grantPermissions(['microphone']);
  const [did, [ben]] = await Promise.all([ada.signUp(), join(startPhone, 'ben')]);
  await ben.phone.setNickname('Ben');
  await ben.phone.write(did, 'Tell me of your day');
  await ada.press('Ben');

  /** For each message with media that has arrived, how many of its files can be opened. */
  const arrived = async () => {
    const media = (await ben.phone.talk(did)).filter(({ text }) => text.includes('media:'));
    return Promise.all(media.map(async ({ id }) => (await ben.phone.fetchMedia(did, id)).length));
  };

  await page.getByRole('button', { name: '语音', exact: true }).click();
  await ada.press('暂停录音');
  await ada.press('继续录音');
  await page.getByRole('timer').filter({ hasText: /[2-9]/ }).waitFor();
  // The second click hits the record button, which has taken the place of the send button. It must
  // do nothing.
  await page.getByRole('button', { name: '发送语音' }).dblclick();
  await expect.poll(arrived, SLOW).toEqual([1]);

  const picture = { mimeType: 'image/png', buffer: await page.screenshot() };
  await ada.press('附件');
  await choose(ada, '从相册中选择', [
    { ...picture, name: 'a.png' },
    { ...picture, name: 'b.png' },
  ]);
  await ada.write('添加说明', 'The lake');
  await page.getByRole('button', { name: '发送', exact: true }).click();
  await ada.see('The lake');
  await expect.poll(arrived, SLOW).toEqual([1, 2]);

  await ada.press('附件');
  await page.getByRole('tab', { name: '文件' }).click();
  const map = { name: 'map.txt', mimeType: 'text/plain', buffer: Buffer.from('North is up') };
  await choose(ada, '从文件中选择', [map]);
  await expect.poll(arrived, SLOW).toEqual([1, 2, 1]);

  await ada.press('附件');
  await page.getByRole('tab', { name: '文件' }).click();
  await page.getByRole('button', { name: /map\.txt.*年/ }).click();
  await expect.poll(arrived, SLOW).toEqual([1, 2, 1, 1]);
});
