import { randomBytes } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { fileSystem as files } from '@/platform/storage/file-system';
import { createIdentityContext } from '@/state/identity-context';
import { didNamed } from '../../../test/did-named';
import { letter, PASSWORD, packedDocument, workbook } from './document-fixture';
import { lockAgile } from './office-engine/agile-fixture';
import { answerCommands } from './office-engine/answer-commands';
import type { OfficeKind } from './office-format';
import { createOfficePreviewJob, type OfficeCommand } from './office-preview-job';
import { createFilePreviewSession } from './preview-session';

const COPIES = `${files.cacheFolder}office-preview-v1/`;

/**
 * Creates a job with the real engine but without a web page. Password prompts are answered from the
 * list.
 */
function open(kind: OfficeKind, bytes: Uint8Array, passwords: string[] = []) {
  const uri = `${files.cacheFolder}${crypto.randomUUID()}`;
  files.write(uri, bytes);
  const identity = createIdentityContext();
  identity.setCurrentIdentity(didNamed('ada'));
  const session = createFilePreviewSession(uri, identity);
  const prompts: boolean[] = [];
  session.subscribe(() => {
    const { passwordPrompt: prompt, phase } = session.getSnapshot();
    if (phase !== 'password' || !prompt) return;
    prompts.push(prompt.error);
    const password = passwords.shift();
    if (password) queueMicrotask(() => session.submitPassword(prompt.id, password));
  });

  let answer: ((command: OfficeCommand) => void) | undefined;
  const commands: OfficeCommand['op'][] = [];
  const port = {
    mount: vi.fn((pageUri: string) => {
      const html = new TextDecoder().decode(files.read(pageUri));
      const jobId = /jobId = "([^"]+)"/.exec(html)?.[1] ?? '';
      const post = (reply: object) =>
        void Promise.resolve().then(() => job.receive(JSON.stringify(reply)));
      answer = answerCommands(jobId, post);
      post({ jobId, seq: 0, type: 'ready' });
    }),
    send(command: OfficeCommand) {
      commands.push(command.op);
      answer?.(command);
    },
    stop: vi.fn(),
    prepared: vi.fn(),
    failed: vi.fn(),
  };
  const job = createOfficePreviewJob({ session, uri, kind, port });
  return { commands, job, port, prompts, session, uri };
}

test('shows what is not locked as it is, and removes copies of an app that was killed', async () => {
  const abandoned = `${COPIES}${crypto.randomUUID()}/`;
  files.makeFolder(abandoned);
  const plain = open('docx', await letter(''));
  await plain.job.start('a.docx');
  expect(plain.port.prepared).toHaveBeenCalledWith(plain.uri);
  expect(plain.commands).toEqual([]);
  expect(files.info(abandoned)).toBeNull();

  const old = open('sheet', workbook([['x'.repeat(300_000)]], 'biff8'));
  await old.job.start('a.xls');
  expect(old.port.prepared).toHaveBeenCalledWith(old.uri);
  expect(old.commands.at(-1)).toBe('inspect');
  expect(old.session.getSnapshot().phase).toBe('rendering');
});

test('unlocks a document into a copy, which goes with the preview', async () => {
  const content = await letter('', [], { large: randomBytes(400_000) });
  const locked = open('docx', lockAgile(content, PASSWORD), ['wrong', 'wrong too', PASSWORD]);
  await locked.job.start('a.docx');
  const [copy] = locked.port.prepared.mock.calls[0] ?? [];
  expect(files.read(copy)).toEqual(content);
  expect(copy).toMatch(/\/document\.docx$/);
  expect(locked.prompts).toEqual([false, true, true]);
  expect(locked.session.getPassword({ kind: 'document' })).toBe(PASSWORD);
  await locked.job.dispose();
  expect(files.list(COPIES)).toEqual([]);
});

test('opens without asking what a workbook locks with the built-in password', async () => {
  const book = open('sheet', lockAgile(workbook([['a']], 'xlsx'), 'VelvetSweatshop'));
  await book.job.start('a.xlsx');
  expect(book.port.prepared).toHaveBeenCalledOnce();
  expect(book.prompts).toEqual([]);

  const other = open('sheet', await packedDocument('lockedXls'), [PASSWORD]);
  await other.job.start('a.xls');
  expect(other.port.prepared).toHaveBeenCalledOnce();
  expect(other.prompts).toEqual([false]);
});

test.each<[string, OfficeKind, () => Uint8Array | Promise<Uint8Array>, string]>([
  ['a Word file that is none', 'docx', () => new Uint8Array(999), 'ERR_OFFICE_FORMAT'],
  ['a few bytes', 'doc', () => new Uint8Array(7), 'ERR_OFFICE_FORMAT'],
  ['a new file with an old name', 'doc', () => letter(''), 'ERR_OFFICE_FORMAT'],
  ['an old file with a new name', 'docx', () => packedDocument('doc'), 'ERR_OFFICE_FORMAT'],
])('refuses %s', async (_, kind, bytes, code) => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const { job, port, session } = open(kind, await bytes());
  await job.start('a');
  expect(port.failed).toHaveBeenCalledExactlyOnceWith(code);
  expect(session.getSnapshot()).toMatchObject({ phase: 'failed', failure: 'preview' });
  log.mockRestore();
});

test('ends quietly when the preview closes while somebody is asked', async () => {
  const { job, port, prompts, session } = open('docx', lockAgile(await letter(''), PASSWORD));
  const run = job.start('a.docx');
  await expect.poll(() => prompts).toEqual([false]);
  session.beginClosing();
  await run;
  await session.dispose();
  expect(port.failed).not.toHaveBeenCalled();
  expect(port.stop).toHaveBeenCalled();
  const [pageUri = ''] = port.mount.mock.calls[0] ?? [];
  expect(files.info(pageUri)).toBeNull();
});

test('takes no answer that it did not ask for', async () => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const { job, port, prompts } = open('docx', lockAgile(await letter(''), PASSWORD));
  const run = job.start('a.docx');
  await expect.poll(() => prompts).toEqual([false]);
  job.receive(JSON.stringify({ jobId: 'other', seq: 1, type: 'ack' }));
  expect(port.failed).not.toHaveBeenCalled();
  job.receive('x'.repeat(400_000));
  await run;
  expect(port.failed).toHaveBeenCalledExactlyOnceWith('ERR_OFFICE_BRIDGE');
  log.mockRestore();
});
