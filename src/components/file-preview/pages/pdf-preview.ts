// Shows one PDF in a native viewer.
//
//   start ─▶ rendering ── loaded ──▶ shown
//             │    ▲
//             ▼    └─ the user has typed one; no time limit meanwhile
//          "password"
//
// The preview also ends if it fails, takes too long or is cancelled.

import { createForegroundTimer } from '@/components/file-preview/foreground-timer';
import type { FilePreviewSession, PasswordDomain } from '@/components/file-preview/preview-session';
import { warnPreview } from '@/components/file-preview/preview-warning';
import type { PdfViewProps } from '@/platform/views/pdf-view';

const MAX_MS = 120_000;

/** One attempt to draw the document. Each attempt needs a new view. */
export interface PdfRenderAttempt {
  id: number;
  password?: string;
}

interface Screen {
  render(attempt: PdfRenderAttempt): void;
  /** Removes the view. */
  stop(): void;
  failed(code: string): void;
}

interface Options {
  session: FilePreviewSession;
  /** File name in the password prompt. */
  name: string;
  screen: Screen;
}

export function createPdfPreview({ session, name, screen }: Options) {
  const { target } = session.getSnapshot();
  const domain: PasswordDomain = { kind: 'document', entryPath: target.entryPath };
  const task = session.begin(target, 'rendering');
  let current: PdfRenderAttempt | undefined;
  let lastId = 0;
  let isEnded = false;
  let isAsking = false;

  const timer = createForegroundTimer(() => fail('ERR_PDF_TIMEOUT'));
  const resource = session.own({ cancel: end, dispose: () => {} });
  task?.signal.addEventListener('abort', end);

  const isRunning = () => !isEnded && task?.isActive() === true;
  /**
   * Whether to react when a PDF view reports that it has loaded or failed. Reports from earlier
   * views are ignored, and so are all reports while the user types a password.
   */
  const isAwaited = (id: number) => isRunning() && !isAsking && current?.id === id;

  function end(): void {
    if (isEnded) return;
    isEnded = true;
    timer.stop();
    task?.signal.removeEventListener('abort', end);
    current = undefined;
    screen.stop();
  }

  function fail(code: string): void {
    if (!isRunning()) return;
    console.warn('PDF preview failed', { code });
    task?.finish('failed', 'preview');
    screen.failed(code);
    end();
  }

  function render(password?: string): void {
    if (!isRunning()) return;
    lastId += 1;
    current = { id: lastId, password };
    isAsking = false;
    timer.start(MAX_MS);
    screen.render(current);
  }

  async function askPassword(isWrong: boolean): Promise<void> {
    isAsking = true;
    timer.stop();
    try {
      render(await task?.requestPassword(domain, name, isWrong));
    } catch (error) {
      if (isRunning()) logRefusal(error);
      end();
    }
  }

  return {
    start(): void {
      if (task) {
        render(session.getPassword(domain));
        return;
      }
      console.warn('PDF preview did not acquire task', { code: 'ERR_PDF_BUSY' });
      screen.failed('ERR_PDF_PREVIEW');
    },

    loaded(id: number): void {
      if (!isAwaited(id)) return;
      timer.stop();
      if (current?.password !== undefined) task?.rememberPassword(domain, current.password);
      task?.finish('ready');
    },

    failed(id: number, failure: Parameters<PdfViewProps['onFailure']>[0]): void {
      if (!isAwaited(id)) return;
      if (failure === 'password') void askPassword(current?.password !== undefined);
      else fail('ERR_PDF_PREVIEW');
    },

    /** Ends the preview. Resolves when it has been cleaned up. */
    dispose(): Promise<void> {
      end();
      if (task?.isActive()) session.cancelTask();
      return resource.release();
    },
  };
}

const logRefusal = warnPreview('PDF password request failed', 'ERR_PDF_PASSWORD_REQUEST');
