import type { Page } from 'playwright';
import { expect } from 'vitest';
import { WAIT_MS } from '../test/patience.ts';
import { join } from './headless/person.ts';
import { test } from './kit.ts';

const SLOW = { timeout: WAIT_MS };

/** Records a video of some seconds: a canvas that changes its colour, with a tone. */
async function film(page: Page): Promise<Uint8Array> {
  const bytes = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 48 });
    const drawing = canvas.getContext('2d') as CanvasRenderingContext2D;
    const context = new AudioContext();
    const tone = context.createOscillator();
    const sound = context.createMediaStreamDestination();
    tone.connect(sound);
    tone.start();
    const tracks = [...canvas.captureStream(20).getTracks(), ...sound.stream.getTracks()];
    const recorder = new MediaRecorder(new MediaStream(tracks), { mimeType: 'video/webm' });
    const pieces: Blob[] = [];
    recorder.ondataavailable = ({ data }) => pieces.push(data);
    const ended = new Promise((resolve) => {
      recorder.onstop = resolve;
    });
    recorder.start();
    for (let frame = 0; frame < 60; frame += 1) {
      drawing.fillStyle = frame % 2 ? 'red' : 'blue';
      drawing.fillRect(0, 0, 64, 48);
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    recorder.stop();
    await ended;
    await context.close();
    return [...new Uint8Array(await new Blob(pieces).arrayBuffer())];
  });
  return Uint8Array.from(bytes);
}

test('a video is fetched, watched and wound on, and a voice note listened to', async ({
  openPhone,
  startPhone,
}) => {
  const ada = await openPhone('ada');
  const { page } = ada;
  const [did, [ben]] = await Promise.all([ada.signUp(), join(startPhone, 'ben')]);
  const recording = await film(page);
  const details = { w: 64, h: 48, durationMs: 3000 };
  await ben.phone.setNickname('Ben');
  await ben.phone.sendRecording(did, recording, { kind: 'voice', mime: 'audio/webm', ...details });
  await ben.phone.sendRecording(did, recording, { kind: 'video', mime: 'video/webm', ...details });
  await ada.press('Ben');

  await ada.press('下载');
  const play = page.getByRole('button', { name: '播放' }).filter({ visible: true });
  await expect.poll(() => play.count(), SLOW).toBe(2);
  await play.last().click();
  const video = page.locator('video');
  // At the end of the video the controls appear by themselves.
  const bar = page.getByRole('slider');
  await bar.waitFor();
  const wound = video.evaluate(
    (element: HTMLVideoElement) =>
      new Promise<number>((resolve) => {
        element.onseeked = () => resolve(element.currentTime);
      }),
  );
  await bar.click({ position: { x: 9, y: 20 } });
  expect(await wound).toBeLessThan(1);
  await page.keyboard.press('Escape');
  await video.waitFor({ state: 'detached' });

  await play.first().click();
  await page.getByRole('button', { name: '暂停' }).waitFor();
  await expect.poll(() => play.count(), SLOW).toBe(2);
});
