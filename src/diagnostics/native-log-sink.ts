/**
 * Files of the app log on their way out of the app. The log is there before anything else, so what
 * this needs is loaded when it is first used.
 */
export const UPLOAD_TIMEOUT_MS = 120_000;

export async function uploadLogFile(url: string, path: string, headers: Record<string, string>) {
  const { fileSystem } = await import('@/platform/file-system');
  const { response } = fileSystem.upload(asUri(path), url, {
    method: 'POST',
    headers,
    foreground: true,
  });
  const answer = await withTimeout(response, UPLOAD_TIMEOUT_MS);
  if (!answer) throw new Error('upload was cancelled');
  return answer;
}

export async function shareLogFile(path: string): Promise<void> {
  const [{ withSystemUI }, { shareFile }] = await Promise.all([
    import('@/services/app-lock/system-ui'),
    import('@/platform/share-sheet'),
  ]);
  await withSystemUI(() =>
    shareFile(asUri(path), {
      title: 'Kelbo 日志',
      mimeType: 'application/json',
      typeIdentifier: 'public.json',
    }),
  );
}

/** Fails when the time is over. What was waited for goes on. */
export async function withTimeout<T>(promise: Promise<T>, ms: number): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`timeout after ${ms}ms`)), ms);
  });
  return Promise.race([promise, timeout]).finally(() => clearTimeout(timer));
}

const asUri = (path: string): string => (path.startsWith('file://') ? path : `file://${path}`);
