import { expect } from 'vitest';
import { WAIT_MS } from '../test/patience.ts';
import { join } from './headless/person.ts';
import { test } from './kit.ts';

const SLOW = { timeout: WAIT_MS };

test('pictures are looked at, answered, passed on and found again', async ({
  openPhone,
  startPhone,
  network,
}) => {
  const ada = await openPhone('ada');
  const { page } = ada;
  const seen = { visible: true } as const;
  const pictures = () => page.getByRole('button', { name: '图片' }).filter(seen);
  const fetchNext = () => page.getByRole('button', { name: '下载' }).filter(seen).first().click();
  // A screenshot serves as a picture to send.
  const first = await page.screenshot();
  const [did, [ben]] = await Promise.all([ada.signUp(), join(startPhone, 'ben')]);
  const second = await page.screenshot();
  await ben.phone.setNickname('Ben');
  const group = await ben.phone.makeGroup('Walks', [did]);
  await ben.phone.sendPictures(did, [first], 'The lake');
  await ben.phone.sendPictures(did, [first, second]);
  await ben.phone.sendFile(did, 'map.pdf', 3000);

  await ada.press('Ben');
  await ada.see('map');
  await fetchNext();
  await pictures().first().click();
  const shown = page.locator('[aria-modal="true"] img').filter(seen);
  const widthOf = async () => (await shown.first().boundingBox())?.width ?? 0;
  await expect.poll(widthOf, SLOW).toBeGreaterThan(300);
  const width = await widthOf();
  await page.mouse.move(200, 400);
  await page.mouse.wheel(0, -300);
  await expect.poll(widthOf, SLOW).toBeGreaterThan(width * 1.5);
  await page.keyboard.press('Escape');
  await shown.first().waitFor({ state: 'detached' });

  await ada.choose('The lake', '回复');
  await ada.write('输入消息', 'Lovely');
  await ada.press('发送');
  await page.getByRole('button', { name: 'The lake' }).locator('img').waitFor();

  // One press downloads the whole album.
  await fetchNext();
  await expect.poll(() => pictures().count(), SLOW).toBe(3);
  await pictures().last().click({ button: 'right' });
  await ada.press('转发');
  await ada.press('Walks');
  // Waits until the screen for forwarding has closed by itself. If the test went elsewhere first,
  // the app would lead it back.
  await page.getByRole('textbox', { name: '输入消息' }).filter(seen).waitFor();
  const passedOn = async () =>
    (await ben.phone.talk(group)).find(({ text }) => text.includes('media:'))?.id;
  await expect.poll(passedOn, SLOW).toBeTruthy();
  expect(await ben.phone.fetchMedia(group, (await passedOn()) ?? '')).toHaveLength(2);

  const bringBack = await network.takeAway('servers');
  await page.goto('/');
  await ada.press('Walks');
  await ada.press('群聊信息');
  await ada.press('媒体文件');
  await expect.poll(() => pictures().locator('img').count(), SLOW).toBe(2);
  await pictures().first().click();
  await expect.poll(widthOf, SLOW).toBeGreaterThan(300);
  await bringBack();
});
