import { expect } from 'vitest';
import { WAIT_MS } from '../test/patience.ts';
import { join } from './headless/person.ts';
import { test } from './kit.ts';

test('heic and film', async ({ openPhone, startPhone }) => {
  const ada = await openPhone('ada');
  const { page } = ada;
  const [did, [ben]] = await Promise.all([ada.signUp(), join(startPhone, 'ben')]);
  await ben.phone.setNickname('Ben');
  await ben.phone.write(did, 'Tell me of your day');
  await ada.press('Ben');
  const bytes = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 48 });
    const drawing = canvas.getContext('2d') as CanvasRenderingContext2D;
    const recorder = new MediaRecorder(canvas.captureStream(20), { mimeType: 'video/webm' });
    const pieces: Blob[] = [];
    recorder.ondataavailable = ({ data }) => pieces.push(data);
    const ended = new Promise((resolve) => { recorder.onstop = resolve; });
    recorder.start();
    for (let frame = 0; frame < 30; frame += 1) {
      drawing.fillStyle = frame % 2 ? 'red' : 'blue';
      drawing.fillRect(0, 0, 64, 48);
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    recorder.stop();
    await ended;
    return [...new Uint8Array(await new Blob(pieces).arrayBuffer())];
  });
  await ada.press('附件');
  const [dialog] = await Promise.all([page.waitForEvent('filechooser'), ada.press('从相册中选择')]);
  await dialog.setFiles([
    { name: 'a.heic', mimeType: 'image/heic', buffer: Buffer.from('ftypheic') },
    { name: 'film.mp4', mimeType: 'video/mp4', buffer: Buffer.from(bytes) },
  ]);
  await ada.see('此浏览器无法显示这张图片，请作为文件发送');
  await page.screenshot({ path: '/tmp/code3/heic.png' });
  await page.getByRole('button', { name: '发送', exact: true }).click();
  const media = async () => (await ben.phone.talk(did)).filter(({ text }) => text.includes('media:')).length;
  await expect.poll(media, { timeout: WAIT_MS }).toBe(1);
  await page.waitForTimeout(1500);
  await page.screenshot({ path: '/tmp/code3/film.png' });
});
