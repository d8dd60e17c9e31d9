// Opens a received Office file that may be locked. An engine in a hidden page looks into it, and
// unlocks it with the password that the user types. Nothing leaves the phone.
//
//   newer file without a password ──────────────────────────────────▶ shown as it is
//   any other: engine's page ─▶ file goes over in pieces ─▶ "inspect"
//     not locked ───────────────────────────────────────────────────▶ shown as it is
//     locked ─▶ password ─▶ "decrypt" ─▶ the copy comes back in pieces ─▶ shown from the copy
//                  ▲ wrong ────┘
import { createDeferred, type Deferred } from '@/lib/deferred';
import { CodedError, hasCode } from '@/lib/errors';
import { FILE_TRANSFER_MAX_BYTES } from '@/services/chat/codecs/media-limits';
import { isStorageFullError } from '@/services/media/transfer/transfer-storage';
import { createForegroundTimer } from './foreground-timer';
import {
  knownOfficeCode,
  OFFICE_BRIDGE_CHUNK_BYTES,
  OFFICE_UNSUPPORTED_ENCRYPTION,
  type OfficeFormat,
  type OfficeKind,
  officeError,
  officeFormatMatches,
} from './office-format';
import { createOfficePreviewFiles } from './office-preview-files';
import { officeWorkerHtml } from './office-worker';
import { createPreviewHtmlSession } from './preview-html-session';
import type { FilePreviewSession, PasswordDomain, PreviewFailure } from './preview-session';

const APP_STEP_MS = 60_000;
const READY_MS = 30_000;
const REPLY_MS = 120_000;

/**
 * The length of the longest reply from the Office engine's page: a full piece of the document in
 * base64, and some room for the other fields.
 */
const LONGEST_REPLY = 4 * Math.ceil(OFFICE_BRIDGE_CHUNK_BYTES / 3) + 4096;

/** Excel encrypts some workbooks with this fixed password and opens them without asking. */
const BUILT_IN_PASSWORD = 'VelvetSweatshop';

/**
 * A command from the app to the Office engine's page. Commands are sent one at a time and numbered
 * from 1.
 */
export type OfficeCommand = { jobId: string; seq: number } & (
  | { op: 'init'; bytes: number }
  | { op: 'chunk'; offset: number; base64: string }
  | { op: 'inspect' }
  | { op: 'decrypt'; password: string }
  | { op: 'output'; offset: number }
);

/**
 * A reply of the Office engine has the number of its command. The first message, "ready", has the
 * number 0.
 */
export type OfficeReply = { jobId: string; seq: number } & (
  | { type: 'ready' | 'ack' }
  | { type: 'inspection'; format: OfficeFormat; encrypted: boolean }
  | { type: 'decrypted'; bytes: number; format: OfficeFormat }
  | { type: 'output'; offset: number; base64: string }
  | { type: 'error'; code: string }
);

/**
 * The Office engine handles files from strangers, so every field of its replies is checked before
 * use.
 */
type UncheckedReply = Partial<Record<'type' | 'code' | 'seq' | 'jobId' | 'format', unknown>> &
  Partial<Record<'encrypted' | 'bytes' | 'offset' | 'base64', unknown>>;

type Request<Command = OfficeCommand> = Command extends OfficeCommand
  ? Omit<Command, 'jobId' | 'seq'>
  : never;

const ANSWERS = {
  init: 'ack',
  chunk: 'ack',
  inspect: 'inspection',
  decrypt: 'decrypted',
  output: 'output',
} as const satisfies Record<OfficeCommand['op'], OfficeReply['type']>;

/** What the component that shows an Office document does for the job that prepares it. */
export interface OfficePreviewPort {
  /** Loads the Office engine's page in a hidden web view. */
  mount(pageUri: string): void;
  /** Sends a command to the Office engine's page. Throws if the page no longer exists. */
  send(command: OfficeCommand): void;
  /** Removes the Office engine's page. May be called more than once. */
  stop(): void;
  /** Called when the document can be shown from this address. */
  prepared(documentUri: string): void;
  failed(code: string): void;
}

interface Options {
  session: FilePreviewSession;
  uri: string;
  kind: OfficeKind;
  port: OfficePreviewPort;
}

export type OfficePreviewJob = ReturnType<typeof createOfficePreviewJob>;

const loadEngine = async () => (await import('./page-libraries/office-engine')).default;

export function createOfficePreviewJob(
  { session, uri, kind, port }: Options,
  {
    files = createOfficePreviewFiles(),
    page = createPreviewHtmlSession(),
    loadLibrary = loadEngine,
  } = {},
) {
  const jobId = crypto.randomUUID();
  const { target } = session.getSnapshot();
  const domain: PasswordDomain = { kind: 'document', entryPath: target.entryPath };
  const task = session.begin(target, 'loading');
  let state: 'new' | 'started' | 'published' | 'cancelled' = 'new';
  let lastSeq = 0;
  let awaited: (Deferred<UncheckedReply> & { seq: number }) | undefined;
  let stopStep: ((reason: unknown) => void) | undefined;

  const resource = session.own({
    cancel,
    dispose: () => Promise.all([files.dispose(), page.dispose()]),
  });
  task?.signal.addEventListener('abort', cancel);

  const isRunning = () => state === 'started' && session.isActive() && task?.isActive() === true;

  /**
   * Runs a step, and throws if it takes longer than `ms`. Only the time during which the app is in
   * front counts. The step itself continues after that, but its result is ignored.
   */
  async function within<T>(ms: number, work: () => Promise<T>): Promise<T> {
    const end = createDeferred<never>();
    const timer = createForegroundTimer(() => end.reject(officeError('ERR_OFFICE_TIMEOUT')));
    stopStep = end.reject;
    timer.start(ms);
    try {
      return await Promise.race([work(), end.promise]);
    } finally {
      timer.stop();
      stopStep = undefined;
    }
  }

  const inTask = <T>(work: () => Promise<T>): Promise<T> =>
    within(APP_STEP_MS, () => task?.run(work) ?? Promise.reject(cancelled()));

  function awaitReply(seq: number) {
    const reply = { ...createDeferred<UncheckedReply>(), seq };
    // Avoids an unhandled rejection if the reply fails before anything awaits it.
    reply.promise.catch(() => {});
    awaited = reply;
    return reply;
  }

  async function ask(request: Request): Promise<UncheckedReply> {
    if (!isRunning() || awaited) throw officeError('ERR_OFFICE_BRIDGE');
    lastSeq += 1;
    const reply = awaitReply(lastSeq);
    try {
      port.send({ jobId, seq: lastSeq, ...request });
    } catch {
      throw officeError('ERR_OFFICE_WEBVIEW');
    }
    const answer = await within(REPLY_MS, () => reply.promise);
    if (answer.type !== ANSWERS[request.op]) throw officeError('ERR_OFFICE_BRIDGE');
    return answer;
  }

  async function startEngine(): Promise<void> {
    const engine = await inTask(loadLibrary);
    const pageUri = await inTask(() => page.prepare(async () => officeWorkerHtml(engine, jobId)));
    if (!isRunning()) throw cancelled();
    const reply = awaitReply(0);
    const ready = within(READY_MS, () => reply.promise);
    try {
      port.mount(pageUri);
    } catch {
      reply.reject(officeError('ERR_OFFICE_WEBVIEW'));
    }
    if ((await ready).type !== 'ready') throw officeError('ERR_OFFICE_BRIDGE');
  }

  async function handOver(bytes: number): Promise<void> {
    await ask({ op: 'init', bytes });
    for (let offset = 0; offset < bytes; offset += OFFICE_BRIDGE_CHUNK_BYTES) {
      const base64 = await inTask(() => files.readChunk(offset));
      await ask({ op: 'chunk', offset, base64 });
    }
  }

  /**
   * Decrypts the document. Asks the user for its password, unless a known one is right. Returns the
   * size of the decrypted document.
   */
  async function unlock(name: string, format: OfficeFormat): Promise<number> {
    let password = session.getPassword(domain);
    let isWrong = false;
    let isGuess = !password && kind === 'sheet';
    if (isGuess) password = BUILT_IN_PASSWORD;
    while (task && isRunning()) {
      password ??= await task.requestPassword(domain, name, isWrong);
      try {
        const { bytes, format: unlocked } = await ask({ op: 'decrypt', password });
        if (unlocked !== format || !isDocumentSize(bytes)) throw officeError('ERR_OFFICE_BRIDGE');
        task.rememberPassword(domain, password);
        return bytes;
      } catch (error) {
        if (!hasCode(error, 'ERR_OFFICE_WRONG_PASSWORD')) throw error;
        isWrong = !isGuess;
        isGuess = false;
        password = undefined;
      }
    }
    throw cancelled();
  }

  async function fetchCopy(bytes: number, format: OfficeFormat): Promise<string> {
    await inTask(() => files.beginOutput(bytes, format, kind));
    for (let offset = 0; offset < bytes; offset += OFFICE_BRIDGE_CHUNK_BYTES) {
      const { offset: at, base64 } = await ask({ op: 'output', offset });
      if (at !== offset || typeof base64 !== 'string') throw officeError('ERR_OFFICE_BRIDGE');
      await inTask(() => files.writeChunk(offset, base64));
    }
    return inTask(files.complete);
  }

  /** Returns the URI of the document, or of a decrypted copy if it has a password. */
  async function readable(name: string): Promise<string> {
    const { bytes, container } = await inTask(() => files.prepare(uri, kind));
    if (container === 'zip') return uri;
    await startEngine();
    await handOver(bytes);
    const { format, encrypted } = await ask({ op: 'inspect' });
    if (!officeFormatMatches(kind, format) || typeof encrypted !== 'boolean')
      throw officeError('ERR_OFFICE_FORMAT');
    return encrypted ? fetchCopy(await unlock(name, format), format) : uri;
  }

  async function publish(documentUri: string): Promise<void> {
    await inTask(files.releaseInput);
    if (!isRunning()) throw cancelled();
    state = 'published';
    // The viewer that now shows the document starts its own task, which aborts the task of this
    // job. Without this line, that would cancel the finished job.
    task?.signal.removeEventListener('abort', cancel);
    task?.finish('rendering');
    port.stop();
    port.prepared(documentUri);
  }

  function fail(error: unknown): void {
    if (!isRunning()) return;
    const code = isStorageFullError(error) ? 'ENOSPC' : knownOfficeCode(codeOf(error));
    console.warn('Office preview failed', { code });
    task?.finish('failed', failureOf(code));
    port.failed(code);
    cancel();
  }

  function cancel(): void {
    if (state === 'cancelled') return;
    const isUnfinished = state !== 'published' && task?.isActive();
    state = 'cancelled';
    task?.signal.removeEventListener('abort', cancel);
    awaited?.reject(cancelled());
    awaited = undefined;
    stopStep?.(cancelled());
    if (isUnfinished) session.cancelTask();
    port.stop();
  }

  function takeReply(text: string): void {
    if (text.length > LONGEST_REPLY) throw officeError('ERR_OFFICE_BRIDGE');
    const message: UncheckedReply | null = JSON.parse(text);
    if (typeof message !== 'object' || !message) throw officeError('ERR_OFFICE_BRIDGE');
    if (message.jobId !== jobId) return;
    if (!awaited || message.seq !== awaited.seq) throw officeError('ERR_OFFICE_BRIDGE');
    const { resolve, reject } = awaited;
    awaited = undefined;
    if (message.type === 'error') reject(officeError(knownOfficeCode(message.code)));
    else resolve(message);
  }

  return {
    /**
     * Starts the job and reports the result to the preview. `name` is the file's name, which is
     * shown when a password is needed.
     */
    async start(name: string): Promise<void> {
      if (state !== 'new') return;
      state = 'started';
      if (!task) {
        console.warn('Office preview did not acquire task', { code: 'ERR_OFFICE_BUSY' });
        port.failed('ERR_OFFICE_PREVIEW');
        return;
      }
      await readable(name).then(publish).catch(fail);
    },

    /** Must be called for each message from the Office engine's page. */
    receive(text: string): void {
      if (!isRunning()) return;
      try {
        takeReply(text);
      } catch (error) {
        fail(error);
      }
    },

    /** Must be called if the Office engine's page couldn't be loaded or has crashed. */
    failed: (): void => fail(officeError('ERR_OFFICE_WEBVIEW')),

    /** Resolves once the job's files are deleted. */
    dispose(): Promise<void> {
      cancel();
      return resource.release();
    },
  };
}

const cancelled = () => new CodedError('ERR_CANCELLED');

const codeOf = (error: unknown) => (error as { code?: unknown } | null | undefined)?.code;

const isDocumentSize = (bytes: unknown): bytes is number =>
  Number.isSafeInteger(bytes) && Number(bytes) > 0 && Number(bytes) <= FILE_TRANSFER_MAX_BYTES;

function failureOf(code: string): PreviewFailure {
  if (code === OFFICE_UNSUPPORTED_ENCRYPTION) return 'unsupported-encryption';
  return code === 'ENOSPC' ? 'storage' : 'preview';
}
