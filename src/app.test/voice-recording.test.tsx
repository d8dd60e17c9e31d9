// The app waits only 15 s for this encoder, and a busy machine takes longer to serve it to a test.
import '@mediabunny/aac-encoder';
import { expect, test, vi } from 'vitest';
import { VoiceRecorder } from '@/components/chat/voice-recorder';
import { openRoute } from './open-route';

test('the screen stays on while somebody speaks, and no longer', async () => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(
    async () => new AudioContext().createMediaStreamDestination().stream,
  );
  const request = vi.spyOn(navigator.wakeLock, 'request');
  const isOver = async () => (await request.mock.results[0]?.value)?.released;
  const nothing = () => {};
  const Recorder = () => (
    <VoiceRecorder visible onBlocked={nothing} onSend={nothing} onCancel={nothing} />
  );
  const { getByRole } = await openRoute(Recorder, '/chat');
  const pause = getByRole('button', { name: '暂停录音' });
  await expect.element(pause).toBeVisible();
  await expect.poll(isOver).toBe(false);
  await pause.click();
  await expect.poll(isOver).toBe(true);
});
