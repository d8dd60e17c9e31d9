import { expect, test } from 'vitest';
import { CALL_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';
import { sendLockPriority } from './send-lock-priority';
import { withSessionLock } from './session-lock';

test('one task at a time, the urgent ones first', async () => {
  const begun: string[] = [];
  let running = 0;
  const task = (name: string) => async () => {
    begun.push(name);
    running += 1;
    await Promise.resolve();
    expect(running).toBe(1);
    running -= 1;
    if (name === 'A') throw new Error('failed');
    return name;
  };
  const high = { priority: 'high' } as const;
  const first = withSessionLock(task('A'));
  expect(begun).toEqual(['A']);
  const rest = [
    withSessionLock(task('B')),
    withSessionLock(task('C'), high),
    withSessionLock(task('D'), high),
  ];
  await expect(first).rejects.toThrow('failed');
  expect(await Promise.all(rest)).toEqual(['B', 'C', 'D']);
  expect(begun).toEqual(['A', 'C', 'D', 'B']);
});

test.each([
  { name: 'a text', type: undefined, priority: 'high' },
  { name: 'an edit', type: MSG_TYPE.EDIT, priority: 'high' },
  { name: 'a call', type: CALL_MSG_TYPE.RINGING, urgent: true, priority: 'high' },
  { name: 'a receipt', type: MSG_TYPE.READ, isReceipt: true },
  { name: 'a notice to own devices', type: MSG_TYPE.ACCOUNT_SYNC },
  { name: 'a request for a group key', type: MSG_TYPE.GROUP_KEY_REQ },
])('$name has the priority $priority', ({ type, priority, ...kind }) => {
  expect(sendLockPriority(type, kind)).toBe(priority);
});
