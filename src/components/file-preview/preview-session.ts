// Controls an open preview: it allows one task and one password prompt at a time, remembers the
// passwords that worked, and frees everything when the preview closes.
//
//   begin ─▶ task runs ──▶ finish: "ready", "rendering" or "failed"
//              │    ▲
//              ▼    │ submitPassword: "decrypting"
//            "password": the sheet asks for one
//
//   beginClosing: "closing", all work stops ─▶ the sheet slides out ─▶ dispose: "closed",
//   everything that the viewers own is freed, the newest first
//
// When the identity changes, every further operation fails.
import { createDeferred, type Deferred } from '@/lib/deferred';
import { CodedError } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import { type IdentityContext, identityContext } from '@/state/identity-context';
import { warnPreview } from './preview-warning';

export type PreviewPhase =
  | 'idle'
  | 'loading'
  | 'extracting'
  | 'rendering'
  | 'decrypting'
  | 'password'
  | 'ready'
  | 'failed'
  | 'closing'
  | 'closed';

/**
 * What the preview shows: the file itself, or the entry at `entryPath` if the file is an archive.
 */
export interface PreviewTarget {
  entryPath?: string;
}

/** The archive or the single document that a password unlocks. */
export interface PasswordDomain {
  kind: 'archive' | 'document';
  entryPath?: string;
}

export interface PasswordPrompt {
  id: number;
  domain: PasswordDomain;
  /** Name of the file that needs the password. */
  name: string;
  /** Whether the typed password is being checked. */
  busy: boolean;
  /** Whether the last password was wrong and the user hasn't typed since. */
  error: boolean;
}

export interface PreviewSnapshot {
  phase: PreviewPhase;
  target: PreviewTarget;
  /** Id of the newest attempt to load or draw a file, or 0 before the first one. */
  taskId: number;
  failure?: PreviewFailure;
  passwordPrompt?: PasswordPrompt;
}

export type PreviewFailure = 'storage' | 'download' | 'preview' | 'unsupported-encryption';

/** Something that a viewer holds outside React, such as a page, a player or a folder. */
interface PreviewResource {
  /** Stops at once what is still going on, such as playing a video or drawing a document. */
  cancel?(): unknown;
  /**
   * Frees the resource, for example by deleting its files. Called once nothing uses it any more.
   */
  dispose(): unknown;
}

export type FilePreviewSession = ReturnType<typeof createFilePreviewSession>;
export type PreviewTask = NonNullable<ReturnType<FilePreviewSession['begin']>>;
export type OwnedResource = ReturnType<FilePreviewSession['own']>;

export function createFilePreviewSession(
  sourceKey: string,
  identity: Pick<
    IdentityContext,
    'currentIdentity' | 'currentIdentityGeneration'
  > = identityContext,
) {
  const owner = identity.currentIdentity();
  const generation = identity.currentIdentityGeneration();
  const snapshot = createSnapshot<PreviewSnapshot>({ phase: 'idle', target: {}, taskId: 0 });
  const passwords = new Map<string, string>();
  const resources = new Set<ReturnType<typeof own>>();
  const operations = new Set<Promise<unknown>>();
  let isOpen = true;
  let current: TaskRecord | undefined;
  let waiting: (Deferred<string> & { promptId: number }) | undefined;
  let lastTaskId = 0;
  let lastPromptId = 0;
  /** Delays the release of resources while the sheet slides out, because it still shows them. */
  let gate: Deferred<void> | undefined;
  let disposal: Promise<void> | undefined;

  const isActive = () =>
    isOpen &&
    identity.currentIdentity() === owner &&
    identity.currentIdentityGeneration() === generation;

  const publish = (change: Partial<PreviewSnapshot>) =>
    snapshot.set({ ...snapshot.get(), ...change });

  function refuseWaiting(): void {
    waiting?.reject(cancelled());
    waiting = undefined;
  }

  function endTask(): void {
    current?.controller.abort();
    current = undefined;
    refuseWaiting();
  }

  function begin(target: PreviewTarget, phase: PreviewPhase) {
    if (!isActive()) return;
    // A second task on the same file would stop the one that is still running.
    if (current?.busy && isSamePath(snapshot.get().target, target)) return;
    endTask();
    lastTaskId += 1;
    current = {
      id: lastTaskId,
      target: { ...target },
      controller: new AbortController(),
      busy: true,
    };
    snapshot.set({ phase, target: current.target, taskId: lastTaskId });
    return operationsOf(current);
  }

  function operationsOf(task: TaskRecord) {
    const isTaskActive = () => isActive() && current === task;
    const mayUse = (domain: PasswordDomain) =>
      isTaskActive() && (domain.kind === 'archive' || isSamePath(domain, task.target));

    return {
      id: task.id,
      /** Aborts when this task is cancelled, another one starts or the preview closes. */
      signal: task.controller.signal,
      isActive: isTaskActive,

      /** Asks the user for a password. Throws "ERR_CANCELLED" if the prompt closes without one. */
      async requestPassword(domain: PasswordDomain, name: string, wrong = false): Promise<string> {
        if (!mayUse(domain)) throw cancelled();
        if (wrong) passwords.delete(keyOf(domain));
        const { passwordPrompt: shown } = snapshot.get();
        const isSame = shown?.name === name && keyOf(shown.domain) === keyOf(domain);
        if (isSame && waiting && !wrong) return waiting.promise;
        refuseWaiting();
        // After a wrong password the prompt keeps its id, so that the dialog stays open with the
        // typed text.
        const id = isSame && wrong ? shown.id : ++lastPromptId;
        waiting = { ...createDeferred<string>(), promptId: id };
        const { promise } = waiting;
        publish({
          phase: 'password',
          failure: undefined,
          passwordPrompt: { id, domain: { ...domain }, name, busy: false, error: wrong },
        });
        return promise;
      },

      /** Remembers a password until the preview closes. */
      rememberPassword(domain: PasswordDomain, password: string): void {
        if (mayUse(domain)) passwords.set(keyOf(domain), password);
      },

      /**
       * Runs `operation`, but never synchronously. Throws "ERR_CANCELLED" if `signal` aborts before
       * it is done.
       */
      async run<T>(operation: () => T | Promise<T>): Promise<T> {
        if (!isTaskActive()) throw cancelled();
        const run = Promise.resolve().then(() => {
          if (!isTaskActive()) throw cancelled();
          return operation();
        });
        operations.add(run);
        const end = () => operations.delete(run);
        run.then(end, end);
        const result = await run;
        if (!isTaskActive()) throw cancelled();
        return result;
      },

      /**
       * Marks this attempt to load or draw a file as done. It stays the current one, but another
       * one may now start on the same file.
       */
      finish(phase: PreviewPhase, failure?: PreviewFailure): void {
        if (!isTaskActive()) return;
        task.busy = false;
        refuseWaiting();
        publish({ phase, failure, passwordPrompt: undefined });
      },
    };
  }

  /**
   * Registers a resource, which is freed when the session ends. A viewer can release it earlier.
   * The returned functions never throw.
   */
  function own(resource: PreviewResource) {
    let cancellation: Promise<void> | undefined;
    let releasing: Promise<void> | undefined;

    async function free(): Promise<void> {
      const unfinished = [...operations];
      await handle.cancel();
      try {
        await gate?.promise;
        await Promise.allSettled(unfinished);
        await resource.dispose();
      } catch (error) {
        warnPreview('file-preview resource cleanup failed', 'PREVIEW_CLEANUP')(error);
      }
      resources.delete(handle);
    }

    const handle = {
      cancel(): Promise<void> {
        cancellation ??= Promise.resolve()
          .then(() => resource.cancel?.())
          .then(() => {}, warnPreview('file-preview cancel failed', 'PREVIEW_CANCEL'));
        return cancellation;
      },
      release(): Promise<void> {
        releasing ??= free();
        return releasing;
      },
    };

    resources.add(handle);
    if (!isActive()) {
      if (snapshot.get().phase === 'closing') void handle.cancel();
      else void handle.release();
    }
    return handle;
  }

  function shut(change: Partial<PreviewSnapshot>): void {
    isOpen = false;
    passwords.clear();
    publish(change);
    endTask();
    for (const resource of resources) void resource.cancel();
  }

  function invalidate(): void {
    if (snapshot.get().phase === 'closed') return;
    shut({ phase: 'closed', failure: undefined, passwordPrompt: undefined });
  }

  async function freeAll(): Promise<void> {
    for (const resource of [...resources].reverse()) await resource.release();
    await Promise.allSettled([...operations]);
  }

  return {
    sourceKey,
    isActive,
    getSnapshot: snapshot.get,
    subscribe: snapshot.subscribe,
    begin,
    own,
    /** Ends the session at once. `beginClosing` lets the preview slide out first. */
    invalidate,

    getPassword: (domain: PasswordDomain) =>
      isActive() ? passwords.get(keyOf(domain)) : undefined,

    /** Tries a typed password. Returns false if the prompt doesn't wait for one any more. */
    submitPassword(promptId: number, password: string): boolean {
      const { passwordPrompt: prompt } = snapshot.get();
      if (!isActive() || !password || prompt?.id !== promptId || prompt.busy) return false;
      if (waiting?.promptId !== promptId) return false;
      const { resolve } = waiting;
      waiting = undefined;
      publish({ phase: 'decrypting', passwordPrompt: { ...prompt, busy: true, error: false } });
      resolve(password);
      return true;
    },

    /** Hides the error about a wrong password when the user types again. */
    editPassword(promptId: number): void {
      const { passwordPrompt: prompt } = snapshot.get();
      if (!isActive() || prompt?.id !== promptId || prompt.busy || !prompt.error) return;
      publish({ passwordPrompt: { ...prompt, error: false } });
    },

    cancelTask(): void {
      endTask();
      if (isActive() && snapshot.get().passwordPrompt)
        publish({ phase: 'idle', passwordPrompt: undefined });
    },

    /**
     * Starts to close the preview. A password prompt stays visible while the sheet slides out.
     * Returns false if the preview is already closing or closed.
     */
    beginClosing(): boolean {
      if (!isActive()) return false;
      gate = createDeferred();
      shut({ phase: 'closing' });
      return true;
    },

    /** Frees everything that the viewers own. Never throws. */
    dispose(): Promise<void> {
      invalidate();
      gate?.resolve();
      disposal ??= freeAll();
      return disposal;
    },
  };
}

interface TaskRecord {
  id: number;
  target: PreviewTarget;
  controller: AbortController;
  /** While a task is busy, no other task can start on the same file. */
  busy: boolean;
}

const cancelled = () => new CodedError('ERR_CANCELLED', 'Preview cancelled');

const isSamePath = (a: PreviewTarget, b: PreviewTarget) =>
  (a.entryPath ?? '') === (b.entryPath ?? '');

/** All entries of an archive share one password. */
const keyOf = ({ kind, entryPath }: PasswordDomain) =>
  JSON.stringify([kind, kind === 'document' ? (entryPath ?? null) : null]);
