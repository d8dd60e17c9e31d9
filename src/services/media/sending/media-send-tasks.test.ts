import { expect, test, vi } from 'vitest';
import { didNamed } from '../../../../test/did-named';
import { createMediaSendTasks } from './media-send-tasks';

test('a file goes out once at a time, until it is stopped', async () => {
  const tasks = createMediaSendTasks();
  const [first, second, other] = ['a', 'b', 'c'].map((id) =>
    tasks.beginFileSend(didNamed('ann'), id === 'c' ? 'other' : 'chat', id),
  );
  expect(() => tasks.beginFileSend(didNamed('ann'), 'chat', 'a')).toThrow(
    'ERR_MEDIA_ALREADY_SENDING',
  );

  const stopped = tasks.stopFileSend(didNamed('ann'), 'chat', 'a');
  expect(first?.signal.aborted).toBe(true);
  expect(tasks.isSending(didNamed('ann'), 'chat', 'a')).toBe(false);
  // The second attempt waits until the first one no longer uses the files.
  const again = tasks.beginFileSend(didNamed('ann'), 'chat', 'a');
  const hasTurn = vi.fn();
  void again.turn.then(hasTurn);
  await Promise.resolve();
  expect(hasTurn).not.toHaveBeenCalled();
  first?.finish();
  await stopped;
  await again.turn;
  expect(tasks.isSending(didNamed('ann'), 'chat', 'a')).toBe(true);

  tasks.stopConversationFileSends(didNamed('ann'), 'chat');
  expect([second, other].map((task) => task?.signal.aborted)).toEqual([true, false]);
  tasks.stopAllFileSends();
  expect(other?.signal.aborted).toBe(true);
});
