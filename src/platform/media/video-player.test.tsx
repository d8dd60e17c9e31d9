import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { addPickedFile } from '@/platform/storage/file-system.web';
import { film } from './film-fixture';
import { useVideoPlayer, type VideoPlayer, VideoView } from './video-player';

test('a player shows its first picture, plays to the end and then lets go of the file', async () => {
  let player = {} as VideoPlayer;
  const onFirstFrame = vi.fn();
  function Cinema() {
    player = useVideoPlayer();
    return <VideoView player={player} onFirstFrame={onFirstFrame} />;
  }
  const screen = await render(<Cinema />);
  const [onTime, onEnded, onError] = [vi.fn(), vi.fn(), vi.fn()];
  player.on('time', onTime);
  player.on('ended', onEnded);
  player.on('error', onError);

  await player.load(await film());
  expect(player.size).toEqual({ width: 64, height: 48 });
  await expect.poll(() => onFirstFrame.mock.calls.length).toBe(1);
  player.setTimeUpdateInterval(0.05);
  // Browsers play no sound before the first click.
  await userEvent.click(document.body);
  player.play();
  await expect.poll(() => onEnded.mock.calls.length).toBe(1);
  expect(onTime).toHaveBeenCalled();
  expect(player.playing).toBe(false);

  await expect(player.load(addPickedFile(new File(['no film'], 'x.mp4')))).rejects.toMatchObject({
    code: 'ERR_VIDEO_UNPLAYABLE',
  });
  expect(onError).toHaveBeenCalledTimes(1);
  const video = document.querySelector('video');
  await screen.unmount();
  expect(video?.getAttribute('src')).toBeNull();
  expect(document.querySelector('video')).toBeNull();
});
