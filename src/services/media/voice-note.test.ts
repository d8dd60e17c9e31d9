import { beforeEach, expect, test, vi } from 'vitest';
import type { AudioStatus } from '@/platform/media/audio-player';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { createVoiceNote } from './voice-note';
import { createVoiceNotes } from './voice-notes';

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

function setUp() {
  let tell = (_status: AudioStatus) => {};
  const player = {
    ...{ play: vi.fn(), pause: vi.fn(), seekTo: vi.fn(async () => {}), release: vi.fn() },
    onStatus(listener: typeof tell) {
      tell = listener;
      return () => {
        tell = () => {};
      };
    },
  };
  const find = vi.fn(async (): Promise<string | null> => 'file:///voice.m4a');
  const note = createVoiceNote({ find, createPlayer: () => player });
  const status = (state: AudioStatus['state'], currentTime: number) => tell({ state, currentTime });
  return { ...note, now: note.state.get, player, find, status };
}

test('a voice note plays from its start each time, until its end', async () => {
  const { enter, toggle, now, player, status } = setUp();
  enter();
  await toggle();
  status('playing', 10.0004);
  expect(now()).toMatchObject({ playing: true, loading: false, positionMs: 10_000 });
  await toggle();
  expect(now()).toMatchObject({ playing: false, positionMs: 10_000 });

  await toggle();
  expect(player.seekTo.mock.calls).toEqual([[0]]);
  expect(now()).toMatchObject({ playing: true, positionMs: 0 });
  status('finished', 30);
  status('paused', 30);
  expect(now()).toMatchObject({ playing: false, positionMs: 0 });
});

test('leaving the screen silences it, also while it is fetched', async () => {
  const { enter, toggle, now, player, find } = setUp();
  await toggle();
  expect(find).not.toHaveBeenCalled();

  let leave = enter();
  const late = toggle();
  leave();
  await late;
  expect(player.play).not.toHaveBeenCalled();

  leave = enter();
  await toggle();
  expect(player.play).toHaveBeenCalledTimes(1);
  leave();
  expect(player.release).toHaveBeenCalledTimes(1);
  enter();
  expect(now()).toMatchObject({ playing: false, loading: false, positionMs: 0 });
});

test('a failure is told, one can try again, and the log tells no address', async () => {
  const { enter, toggle, now, find } = setUp();
  enter();
  find.mockRejectedValueOnce(new Error('GET https://media.example/1?key=2 from /data/user/0'));
  await toggle();
  expect(console.warn).toHaveBeenCalledWith('[voice] 播放失败', 'GET [uri] from [path]');
  expect(now()).toMatchObject({ playing: false, loading: false, hasFailed: true });
  await toggle();
  expect(now()).toMatchObject({ playing: true, hasFailed: false });
});
test('a playing note outlasts its row, until the user leaves the screen', async () => {
  const notes = createVoiceNotes();
  const { player, ...note } = setUp();
  const leaveScreen = notes.enterScreen();
  let leaveRow = notes.enterRow(rowId('id'), note);
  await note.toggle();
  leaveRow();
  expect(player.pause).not.toHaveBeenCalled();

  expect(notes.find(rowId('id'))).toBe(note);
  leaveRow = notes.enterRow(rowId('id'), note);
  expect(note.now()).toMatchObject({ playing: true });
  leaveRow();
  leaveScreen();
  expect(player.release).toHaveBeenCalledTimes(1);

  notes.enterScreen();
  notes.enterRow(rowId('id'), note)();
  expect(notes.find(rowId('id'))).toBeUndefined();
});
