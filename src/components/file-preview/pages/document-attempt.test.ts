import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPreviewHtmlSession } from '@/components/file-preview/preview-html-session';
import { createFilePreviewSession } from '@/components/file-preview/preview-session';
import { fileSystem as files } from '@/platform/storage/file-system';
import { createIdentityContext } from '@/state/identity-context';
import { didNamed } from '../../../../test/did-named';
import { createDocumentAttempt } from './document-attempt';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp(passwordName?: string) {
  const identity = createIdentityContext();
  identity.setCurrentIdentity(didNamed('ada'));
  const session = createFilePreviewSession('file', identity);
  const screen = {
    ...{ show: vi.fn(), run: vi.fn(), stop: vi.fn(), contentShown: vi.fn(), ready: vi.fn() },
    ...{ searched: vi.fn(), scrolled: vi.fn(), failed: vi.fn() },
  };
  const page = createPreviewHtmlSession();
  const attempt = createDocumentAttempt({ session, passwordName, screen }, page);
  const say = (message: object) => attempt.receive(JSON.stringify(message));
  return { attempt, say, screen, session };
}

test('shows a page, tells its hits, and deletes it in the end', async () => {
  const { attempt, say, screen, session } = setUp();
  await attempt.start(async () => '<p>');
  const [uri = ''] = screen.show.mock.calls[0] ?? [];
  expect(new TextDecoder().decode(files.read(uri))).toBe('<p>');
  for (const type of ['boot', 'content-ready', 'ready', 'ready']) say({ type });
  expect(screen.ready).toHaveBeenCalledOnce();
  expect(session.getSnapshot().phase).toBe('ready');
  say({ type: 'search', current: 1, total: 2 });
  say({ type: 'search', current: 1.5, total: 2 });
  expect(screen.searched.mock.calls).toEqual([[{ current: 1, total: 2 }]]);
  await attempt.dispose();
  expect(screen.run).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('previewDispose'));
  expect(files.info(uri)).toBeNull();
  expect(screen.failed).not.toHaveBeenCalled();
});

test.each([
  ['a page that takes too long to make', [], 'PREVIEW_PREPARE_TIMEOUT', 60_000],
  ['a page that never runs', ['load'], 'PREVIEW_LOAD_TIMEOUT', 30_000],
  ['a document that takes too long', ['load', 'boot'], 'PREVIEW_PARSE_TIMEOUT', 120_000],
])('gives up %s', async (_, steps, code, ms) => {
  const { attempt, say, screen, session } = setUp();
  const isMade = steps.includes('load');
  const start = attempt.start(() => (isMade ? Promise.resolve('<p>') : new Promise(() => {})));
  if (isMade) await start;
  if (steps.includes('boot')) say({ type: 'boot' });
  await vi.advanceTimersByTimeAsync(ms - 1);
  expect(screen.failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(screen.failed).toHaveBeenCalledExactlyOnceWith(code);
  expect(session.getSnapshot()).toMatchObject({ phase: 'failed', failure: 'preview' });
});

test.each([
  ['never draws a page', ['boot'], 30_000],
  ['is laid out, but never drawn', ['boot', 'ready'], 30_000],
  ['has many pages', ['boot', 'content-ready'], 120_000],
  ['is shown', ['boot', 'ready', 'content-ready'], Number.POSITIVE_INFINITY],
])('how long a PDF may take that %s', async (_, said, ms) => {
  const { attempt, say, screen } = setUp('a.pdf');
  await attempt.start(async () => '<p>');
  for (const type of said) say({ type });
  await vi.advanceTimersByTimeAsync(Math.min(ms, 600_000) - 1);
  expect(screen.failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(screen.failed).toHaveBeenCalledTimes(ms < 600_000 ? 1 : 0);
});

test('a full disk, a strange message and a page that asks for too much are failures', async () => {
  const full = setUp();
  await full.attempt.start(() => Promise.reject(new Error('ENOSPC: no space left on device')));
  expect(full.screen.failed).toHaveBeenCalledExactlyOnceWith('ENOSPC');
  expect(full.session.getSnapshot().failure).toBe('storage');

  for (const [message, code] of [
    ['no JSON', 'PREVIEW_WEB_EVENT'],
    ['null', 'PREVIEW_WEB_EVENT'],
    ['{"type":"password","request":1,"reason":1}', 'PREVIEW_PDF_PASSWORD_EVENT'],
  ] as const) {
    const { attempt, screen } = setUp();
    await attempt.start(async () => '<p>');
    attempt.receive(message);
    attempt.receive('{"type":"ready"}');
    expect(screen.failed).toHaveBeenCalledExactlyOnceWith(code);
    expect(screen.ready).not.toHaveBeenCalled();
  }
});

test('asks for a password without hurry, and remembers the one that opened the document', async () => {
  const { attempt, say, screen, session } = setUp('a.pdf');
  await attempt.start(async () => '<p>');
  say({ type: 'boot' });
  say({ type: 'password', request: 1, reason: 1 });
  await vi.advanceTimersByTimeAsync(600_000);
  const { passwordPrompt: prompt } = session.getSnapshot();
  expect(prompt).toMatchObject({ name: 'a.pdf', error: false });
  session.submitPassword(prompt?.id ?? 0, 'right');
  await vi.advanceTimersByTimeAsync(100_000);
  expect(screen.run).toHaveBeenLastCalledWith(expect.stringContaining('"password":"right"'));
  say({ type: 'ready' });
  expect(session.getPassword({ kind: 'document' })).toBe('right');
});
