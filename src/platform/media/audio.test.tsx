import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { noteFirstPage } from '@/platform/first-page';
import { fileSystem } from '@/platform/storage/file-system';
import { type AudioStatus, createAudioPlayer } from './audio-player';
import { prefetchRecorder, prepareRecorder } from './audio-recorder';

/** Replaces the microphone by a constant tone. */
async function hum() {
  // Browsers play no sound before the first click.
  await userEvent.click(document.body);
  const context = new AudioContext();
  const tone = context.createOscillator();
  const output = context.createMediaStreamDestination();
  tone.connect(output);
  tone.start();
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(output.stream);
  return output.stream.getAudioTracks();
}

const PAUSE_MS = 2000;

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

// Has to be the first test, because later ones find the encoder loaded.
test('without a connection nobody can record, unless a chat was open before', async () => {
  await hum();
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  await expect(prepareRecorder('mp4')).rejects.toThrow('no connection');
  noteFirstPage();
  prefetchRecorder();
  const recorder = await vi.waitFor(() => prepareRecorder('mp4'));
  await recorder.stop();
});

test('what is recorded is AAC, lacks the pauses and can be listened to', async () => {
  const [microphone] = await hum();
  const recorder = await prepareRecorder('mp4');
  const begun = performance.now();
  recorder.record();
  await expect.poll(() => recorder.level()).toBeGreaterThan(-10);
  await wait(500);
  recorder.pause();
  await wait(PAUSE_MS);
  recorder.record();
  await wait(500);
  const longestMs = performance.now() - begun - PAUSE_MS;
  const uri = (await recorder.stop()) as string;
  expect(microphone?.readyState).toBe('ended');
  expect(new TextDecoder('latin1').decode(fileSystem.read(uri))).toMatch(/ftyp.*mp4a/s);

  const player = createAudioPlayer(uri);
  const heard: AudioStatus[] = [];
  player.onStatus((status) => heard.push(status));
  player.play();
  await expect.poll(() => heard.at(-1)?.state).toBe('finished');
  const { currentTime } = heard.at(-1) as AudioStatus;
  expect(currentTime).toBeGreaterThan(0);
  expect(currentTime * 1000).toBeLessThan(longestMs + PAUSE_MS / 2);

  await player.seekTo(0);
  player.play();
  await expect.poll(() => heard.at(-1)?.state).toBe('playing');
  player.release();
});

test('what the browser refuses to play does not count as playing', async () => {
  const refusal = new DOMException('no press', 'NotAllowedError');
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockRejectedValueOnce(refusal);
  const player = createAudioPlayer(URL.createObjectURL(new MediaSource()));
  const heard = new Promise((resolve) => player.onStatus(({ state }) => resolve(state)));
  player.play();
  expect(await heard).toBe('paused');
  player.release();
});

test('a microphone is given back although nothing was recorded', async () => {
  const [microphone] = await hum();
  const recorder = await prepareRecorder('mp4');
  await recorder.stop();
  expect(microphone?.readyState).toBe('ended');
});
