import { messageOf } from '@/lib/errors';
import { createFreshRuns } from '@/lib/fresh-runs';
import { whileCurrent } from '@/lib/while-current';
import type { AppState } from '@/platform/app-state';
import type { MediaPermission } from '@/platform/media/media-library';
import type { MediaPurpose } from '@/services/app-lock/system-ui';

export type MediaAccessStatus = 'unknown' | 'all' | 'limited' | 'denied' | 'error';

export interface MediaAccessPorts {
  getMediaLibraryPermission(purpose: MediaPurpose): Promise<MediaPermission>;
  askMediaLibraryPermission(purpose: MediaPurpose): Promise<MediaPermission>;
  /** Lets the user choose which pictures the app may see. */
  reselectMediaLibraryPermission(purpose: MediaPurpose): Promise<void>;
  watchMediaLibrary(onChange: () => void): () => void;
  appState: { current: AppState; subscribe(listener: (state: AppState) => void): () => void };

  onStatus(status: MediaAccessStatus, revision: number): void;
  /**
   * Called when the app has no access to the photo library, and only again after it had access in
   * between.
   */
  onDenied(): void;
  onError(): void;
}

/**
 * Reports whether the app may read the photo library, after asking the user for access once.
 * Reports again when the access or the pictures may have changed: `revisions.current` then
 * increases, so that callers can drop older results. Returns a function that stops the reports.
 */
export function followMediaAccess(
  purpose: MediaPurpose,
  revisions: { current: number },
  ports: MediaAccessPorts,
): () => void {
  let seenState = ports.appState.current;
  let isFirst = true;
  let isDenialTold = false;
  let isOver = false;
  const looks = createFreshRuns<void>();

  async function read(step: <V>(work: Promise<V>) => Promise<V>): Promise<MediaPermission> {
    const query = () => step(ports.getMediaLibraryPermission(purpose));
    const found = await query();
    const mayDisturb = isFirst;
    isFirst = false;
    if (!mayDisturb) return found;
    if (!found.granted) {
      return found.canAskAgain ? step(ports.askMediaLibraryPermission(purpose)) : found;
    }
    if (found.accessPrivileges !== 'limited') return found;
    await step(ports.reselectMediaLibraryPermission(purpose));
    return query();
  }

  function refresh(): void {
    revisions.current += 1;
    void looks('access', look);
  }

  async function look(): Promise<void> {
    if (isOver || seenState !== 'active') return;
    const revision = revisions.current;
    await whileCurrent(
      () => revisions.current,
      async (step) => tell(await read(step), revision),
    ).catch((error) => fail(error, revision));
  }

  function tell({ granted, accessPrivileges }: MediaPermission, revision: number): void {
    if (granted) ports.onStatus(accessPrivileges === 'limited' ? 'limited' : 'all', revision);
    else ports.onStatus('denied', revision);
    if (!granted && !isDenialTold) ports.onDenied();
    isDenialTold = !granted;
  }

  function fail(error: unknown, revision: number): void {
    const { code } = Object(error);
    const details = { purpose, code, message: messageOf(error) };
    console.warn('[media-permission] 查询/更新相册权限失败', details);
    if (revisions.current !== revision) return;
    isFirst = false;
    ports.onStatus('error', revision);
    ports.onError();
  }

  const stops = [
    ports.watchMediaLibrary(refresh),
    ports.appState.subscribe((state) => {
      const isBack = state === 'active' && seenState !== 'active';
      seenState = state;
      if (isBack) refresh();
      else if (state !== 'active') revisions.current += 1;
    }),
  ];
  refresh();

  return () => {
    revisions.current += 1;
    isOver = true;
    for (const stop of stops) stop();
  };
}
