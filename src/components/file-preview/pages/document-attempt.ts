// One attempt to show a document in a page of its own. Each phase has a time limit, which only counts
// while the app is in front.
//
//   prepare ─ page is written ─▶ load ─ "boot" ─▶ parse ─ "ready" ─▶ shown
//                                                  │  ▲
//                                      "password" ─┘  └─ the user has typed one; no limit meanwhile
//
// A PDF first has to draw a page, which is the phase "draw": a small one can draw without an end, and
// takes more memory all the time.
//
// A failure ends the attempt at any time, even after the document is shown.

import { createForegroundTimer } from '@/components/file-preview/foreground-timer';
import {
  type CreateHtml,
  createPreviewHtmlSession,
} from '@/components/file-preview/preview-html-session';
import type {
  FilePreviewSession,
  PasswordDomain,
  PreviewFailure,
} from '@/components/file-preview/preview-session';
import { warnPreview } from '@/components/file-preview/preview-warning';
import { isStorageFullError } from '@/services/media/transfer/transfer-storage';
import { disposeCommand, passwordCommand } from './page-commands';

export const PREVIEW_WEB_TIMEOUT_MS = {
  prepare: 60_000,
  load: 30_000,
  draw: 30_000,
  parse: 120_000,
};

export const PDF_UNSUPPORTED_ENCRYPTION = 'ERR_PDF_UNSUPPORTED_ENCRYPTION';

const PASSWORD_NEEDED = 1;
const PASSWORD_WRONG = 2;

/** Number of the selected hit, counted from 1, and the number of all hits. */
export interface SearchResult {
  current: number;
  total: number;
}

/** What an attempt to show a document needs from the view. */
interface AttemptScreen {
  /** Loads the page in a web view. */
  show(pageUri: string): void;
  run(script: string): void;
  stop(): void;
  /**
   * Called when a part of the document can be seen, while the rest may still be loading. Can be
   * called several times.
   */
  contentShown(): void;
  ready(): void;
  searched(result: SearchResult): void;
  /**
   * Called when the reading position changes. Only the web page that shows the document understands
   * `place`.
   */
  scrolled(place: unknown): void;
  failed(code: string): void;
}

interface Options {
  session: FilePreviewSession;
  /**
   * File name in the password prompt. Without it, the attempt fails if the document needs a
   * password.
   */
  passwordName?: string;
  screen: AttemptScreen;
}

type PageMessage = Partial<
  Record<'type' | 'current' | 'total' | 'place' | 'request' | 'reason', unknown>
>;

export function createDocumentAttempt(
  { session, passwordName, screen }: Options,
  page = createPreviewHtmlSession(),
) {
  const { target } = session.getSnapshot();
  const domain: PasswordDomain = { kind: 'document', entryPath: target.entryPath };
  const task = session.begin(target, 'rendering');
  let phase: keyof typeof PREVIEW_WEB_TIMEOUT_MS = 'prepare';
  let isEnded = false;
  let isReady = false;
  let isAsking = false;
  let lastRequest = 0;
  /**
   * The last typed password. Once the document has opened, it is remembered until the preview
   * closes.
   */
  let tried: string | undefined;

  const timer = createForegroundTimer(() => fail(`PREVIEW_${phase.toUpperCase()}_TIMEOUT`));
  const resource = session.own({ cancel: end, dispose: page.dispose });

  const isValid = () => !isEnded && page.isActive() && task?.isActive() === true;

  function enter(next: typeof phase): void {
    phase = next;
    timer.start(PREVIEW_WEB_TIMEOUT_MS[next]);
  }

  function end(): void {
    if (isEnded) return;
    isEnded = true;
    tried = undefined;
    timer.stop();
    try {
      screen.run(disposeCommand);
      screen.stop();
    } catch (error) {
      warnPreview('file-preview WebView release failed', 'PREVIEW_WEB_RELEASE')(error);
    }
  }

  function fail(code: string): void {
    if (!isValid()) return;
    end();
    console.warn('file-preview WebView failed', { code, phase });
    task?.finish('failed', failureOf(code));
    page.dispose().catch(warnPreview('file-preview HTML cleanup failed', 'PREVIEW_HTML_CLEANUP'));
    screen.failed(code);
  }

  function becomeReady(): void {
    if (isReady) return;
    isReady = true;
    if (phase !== 'draw') timer.stop();
    if (tried !== undefined) task?.rememberPassword(domain, tried);
    tried = undefined;
    task?.finish('ready');
    screen.ready();
  }

  function noteContent(): void {
    if (phase === 'draw') enter('parse');
    if (isReady) timer.stop();
    screen.contentShown();
  }

  async function answerPassword(request: unknown, reason: unknown): Promise<void> {
    if (isReady || isAsking || Number(request) <= lastRequest) return;
    const isWrong = reason === PASSWORD_WRONG;
    if (passwordName === undefined || !task || !Number.isSafeInteger(request))
      return fail('PREVIEW_PDF_PASSWORD_EVENT');
    if (!isWrong && reason !== PASSWORD_NEEDED) return fail('PREVIEW_PDF_PASSWORD_EVENT');

    lastRequest = Number(request);
    isAsking = true;
    timer.stop();
    try {
      const known = isWrong ? undefined : session.getPassword(domain);
      const password = known ?? (await task.requestPassword(domain, passwordName, isWrong));
      if (!isValid()) return;
      isAsking = false;
      tried = password;
      enter('parse');
      screen.run(passwordCommand({ request: lastRequest, password }));
    } catch {
      fail('PREVIEW_PDF_PASSWORD_REQUEST');
    }
  }

  function take({ type, current, total, place, request, reason }: PageMessage): void {
    if (type === 'boot' && phase === 'load') enter(passwordName === undefined ? 'parse' : 'draw');
    else if (type === 'content-ready') noteContent();
    else if (type === 'ready') becomeReady();
    else if (type === 'search') {
      if (Number.isSafeInteger(current) && Number.isSafeInteger(total))
        screen.searched({ current: Number(current), total: Number(total) });
    } else if (type === 'place') screen.scrolled(place);
    else if (type === 'password') void answerPassword(request, reason);
    else if (type === 'error') fail('PREVIEW_RENDER_FAILED');
    else if (type === 'unsupported-encryption') fail(PDF_UNSUPPORTED_ENCRYPTION);
    else if (type === 'too-large') fail('PREVIEW_TOO_LARGE');
  }

  return {
    async start(createHtml: CreateHtml): Promise<void> {
      if (!task) return;
      enter('prepare');
      try {
        const pageUri = await task.run(() => page.prepare(createHtml));
        if (!isValid()) return;
        enter('load');
        screen.show(pageUri);
      } catch (error) {
        fail(codeOf(error));
      }
    },

    /** Must be called for each message from the web page that shows the document. */
    receive(text: string): void {
      if (!isValid()) return;
      try {
        take(messageIn(text));
      } catch (error) {
        warnPreview('file-preview event failed', 'PREVIEW_WEB_EVENT')(error);
        fail('PREVIEW_WEB_EVENT');
      }
    },

    fail,

    /** Ends the attempt. Resolves once the file with the page's HTML is deleted. */
    dispose(): Promise<void> {
      end();
      if (task?.isActive()) session.cancelTask();
      return resource.release();
    },
  };
}

function messageIn(text: string): PageMessage {
  const message: PageMessage | null = JSON.parse(text);
  if (typeof message?.type !== 'string') throw new TypeError('No message of a page');
  return message;
}

function codeOf(error: unknown): string {
  if (isStorageFullError(error)) return 'ENOSPC';
  const { code } = Object(error) as { code?: unknown };
  return code === undefined ? 'PREVIEW_PREPARE_FAILED' : String(code);
}

function failureOf(code: string): PreviewFailure {
  if (code === PDF_UNSUPPORTED_ENCRYPTION) return 'unsupported-encryption';
  return code === 'ENOSPC' ? 'storage' : 'preview';
}
