import { expect, test, vi } from 'vitest';
import { createIdentityContext } from '@/state/identity-context';
import { didNamed } from '../../../test/did-named';
import { createFilePreviewSession } from './preview-session';

const ARCHIVE = { kind: 'archive' } as const;
const cancelled = expect.objectContaining({ code: 'ERR_CANCELLED' });

function setUp() {
  const identity = createIdentityContext();
  identity.setCurrentIdentity(didNamed('ada'));
  const session = createFilePreviewSession('file', identity);
  const begin = (entryPath?: string) => {
    const task = session.begin({ entryPath }, 'loading');
    if (!task) throw new Error('refused');
    return task;
  };
  const promptId = () => session.getSnapshot().passwordPrompt?.id ?? 0;
  return { identity, session, begin, promptId };
}

test('runs one task at a time, and none twice on the same file', async () => {
  const { session, begin } = setUp();
  const first = begin();
  expect(session.begin({}, 'rendering')).toBeUndefined();
  first.finish('rendering');
  const second = begin();
  expect(first.signal.aborted).toBe(true);
  const work = vi.fn();
  const overtaken = second.run(work);
  const third = begin('a.pdf');
  await expect(overtaken).rejects.toEqual(cancelled);
  expect(work).not.toHaveBeenCalled();
  second.finish('failed', 'preview');
  expect(session.getSnapshot()).toMatchObject({ phase: 'loading', taskId: third.id });
  expect(await third.run(() => 7)).toBe(7);
});

test('asks once for all who wait, and again until the password is right', async () => {
  const { session, begin, promptId } = setUp();
  const task = begin();
  const asked = [task.requestPassword(ARCHIVE, 'a.zip'), task.requestPassword(ARCHIVE, 'a.zip')];
  await Promise.resolve();
  const first = promptId();
  expect(session.submitPassword(first, '')).toBe(false);
  expect(session.submitPassword(first, 'wrong')).toBe(true);
  expect(await Promise.all(asked)).toEqual(['wrong', 'wrong']);
  expect(session.submitPassword(first, 'twice')).toBe(false);

  const again = task.requestPassword(ARCHIVE, 'a.zip', true);
  expect(session.getSnapshot()).toMatchObject({
    phase: 'password',
    passwordPrompt: { id: first, error: true, busy: false },
  });
  session.editPassword(first);
  expect(session.getSnapshot().passwordPrompt?.error).toBe(false);
  session.submitPassword(first, 'right');
  task.rememberPassword(ARCHIVE, await again);
  expect(session.getPassword({ kind: 'archive', entryPath: 'any' })).toBe('right');

  const other = { kind: 'document', entryPath: 'b.pdf' } as const;
  await expect(task.requestPassword(other, 'b.pdf')).rejects.toEqual(cancelled);
  const last = task.requestPassword(ARCHIVE, 'a.zip', true);
  expect(session.getPassword(ARCHIVE)).toBeUndefined();
  session.cancelTask();
  await expect(last).rejects.toEqual(cancelled);
  expect(session.getSnapshot()).toMatchObject({ phase: 'idle', passwordPrompt: undefined });
});

test('frees what the viewers own, the newest first, once the sheet is gone', async () => {
  const { session, begin } = setUp();
  const steps: string[] = [];
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  for (const name of ['folder', 'page'])
    session.own({
      cancel: () => steps.push(`stop ${name}`),
      dispose() {
        steps.push(`free ${name}`);
        throw new Error('a secret address');
      },
    });
  const prompt = begin().requestPassword(ARCHIVE, 'a.zip');
  expect(session.beginClosing()).toBe(true);
  await expect(prompt).rejects.toEqual(cancelled);
  expect(steps).toEqual(['stop folder', 'stop page']);
  expect(session.getSnapshot()).toMatchObject({ phase: 'closing', passwordPrompt: {} });
  await session.dispose();
  expect(steps.slice(2)).toEqual(['free page', 'free folder']);
  expect(session.getSnapshot()).toMatchObject({ phase: 'closed', passwordPrompt: undefined });
  expect(JSON.stringify(log.mock.calls)).not.toContain('secret');
});

test('refuses everything once another identity is current', async () => {
  const { identity, session, begin } = setUp();
  const task = begin();
  task.rememberPassword(ARCHIVE, 'right');
  identity.setCurrentIdentity(didNamed('eve'));
  expect([session.isActive(), task.isActive(), session.getPassword(ARCHIVE)]).toEqual([
    ...[false, false],
    undefined,
  ]);
  await expect(task.run(() => 1)).rejects.toEqual(cancelled);
  const dispose = vi.fn();
  await session.own({ dispose }).release();
  expect(dispose).toHaveBeenCalledOnce();
});
