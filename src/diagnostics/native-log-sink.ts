/**
 * Shares and uploads files of the app log. The log starts before almost all other modules, so this
 * file loads most of what it needs at the first use.
 */

import { limitTime } from '@/lib/limit-time';

export const UPLOAD_TIMEOUT_MS = 120_000;

export async function uploadLogFile(url: string, path: string, headers: Record<string, string>) {
  const { fileSystem } = await import('@/platform/storage/file-system');
  const { response } = fileSystem.upload(asUri(path), url, {
    method: 'POST',
    headers,
    foreground: true,
  });
  const answer = await limitTime(
    response,
    UPLOAD_TIMEOUT_MS,
    () => new Error(`timeout after ${UPLOAD_TIMEOUT_MS}ms`),
  );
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

const asUri = (path: string): string => (path.startsWith('file://') ? path : `file://${path}`);
