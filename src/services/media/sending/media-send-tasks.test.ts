import { expect, test } from 'vitest';
import { createMediaSendTasks } from './media-send-tasks';

test('a file goes out once at a time, until it is stopped', async () => {
  const tasks = createMediaSendTasks();
  const [first, second, other] = ['a', 'b', 'c'].map((id) =>
    tasks.beginFileSend('ann', id === 'c' ? 'other' : 'chat', id),
  );
  expect(() => tasks.beginFileSend('ann', 'chat', 'a')).toThrow('ERR_MEDIA_ALREADY_SENDING');

  const stopped = tasks.stopFileSend('ann', 'chat', 'a');
  expect(first?.signal.aborted).toBe(true);
  first?.finish();
  await stopped;
  await tasks.stopFileSend('ann', 'chat', 'a');
  expect(tasks.beginFileSend('ann', 'chat', 'a').signal.aborted).toBe(false);

  tasks.stopConversationFileSends('ann', 'chat');
  expect([second, other].map((task) => task?.signal.aborted)).toEqual([true, false]);
  tasks.stopAllFileSends();
  expect(other?.signal.aborted).toBe(true);
});
