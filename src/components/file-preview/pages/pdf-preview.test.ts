import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFilePreviewSession } from '@/components/file-preview/preview-session';
import { createIdentityContext } from '@/state/identity-context';
import { didNamed } from '../../../../test/did-named';
import { createPdfPreview } from './pdf-preview';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp() {
  const identity = createIdentityContext();
  identity.setCurrentIdentity(didNamed('ada'));
  const session = createFilePreviewSession('file', identity);
  const screen = { render: vi.fn(), stop: vi.fn(), failed: vi.fn() };
  const open = () => createPdfPreview({ session, name: 'a.pdf', screen });
  const answer = async (password: string) => {
    const { passwordPrompt: prompt } = session.getSnapshot();
    session.submitPassword(prompt?.id ?? 0, password);
    await vi.advanceTimersByTimeAsync(0);
    return prompt?.error;
  };
  return { session, screen, open, answer };
}

test('asks until the password is right, and knows it the next time', async () => {
  const { session, screen, open, answer } = setUp();
  const preview = open();
  preview.start();
  preview.failed(1, 'password');
  await vi.advanceTimersByTimeAsync(600_000);
  // A late event from the failed attempt's view must change nothing.
  preview.loaded(1);
  expect(await answer('wrong')).toBe(false);
  preview.failed(2, 'password');
  await vi.advanceTimersByTimeAsync(0);
  expect(await answer('right')).toBe(true);
  preview.failed(2, 'damaged');
  preview.loaded(3);
  expect(session.getSnapshot().phase).toBe('ready');
  await preview.dispose();

  const next = open();
  next.start();
  const passwords = screen.render.mock.calls.map(([{ password }]) => password);
  expect(passwords).toEqual([undefined, 'wrong', 'right', 'right']);
  expect(screen.failed).not.toHaveBeenCalled();
});

test('a damaged document and one that takes too long are failures', async () => {
  const damaged = setUp();
  const preview = damaged.open();
  preview.start();
  preview.failed(1, 'damaged');
  expect(damaged.screen.failed).toHaveBeenCalledExactlyOnceWith('ERR_PDF_PREVIEW');
  expect(damaged.session.getSnapshot()).toMatchObject({ phase: 'failed', failure: 'preview' });

  const slow = setUp();
  slow.open().start();
  await vi.advanceTimersByTimeAsync(119_999);
  expect(slow.screen.failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(slow.screen.failed).toHaveBeenCalledExactlyOnceWith('ERR_PDF_TIMEOUT');
});

test('closing the sheet ends it without a word', async () => {
  const { session, screen, open } = setUp();
  const preview = open();
  preview.start();
  preview.failed(1, 'password');
  session.beginClosing();
  await vi.advanceTimersByTimeAsync(200_000);
  expect(screen.stop).toHaveBeenCalledOnce();
  expect(screen.failed).not.toHaveBeenCalled();
});
