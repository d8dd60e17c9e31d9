import type {
  FilePreviewSession,
  PasswordDomain,
  PreviewTask,
} from '@/components/file-preview/preview-session';
import { CodedError, hasCode } from '@/lib/errors';
import type { ZipEntry } from '@/platform/storage/zip';
import { assertZipPreviewSize, type ZipFolderItem } from './zip-preview-rules';
import type { ZipPreviewSession } from './zip-preview-session';

const ARCHIVE: PasswordDomain = { kind: 'archive' };

interface Archive {
  session: Pick<FilePreviewSession, 'getPassword'>;
  task: Pick<PreviewTask, 'isActive' | 'run' | 'requestPassword' | 'rememberPassword'>;
  worker: Pick<ZipPreviewSession, 'verifyPassword' | 'extract'>;
  entries: ZipEntry[];
  /** Name of the archive in the password prompt. */
  archiveName: string;
}

/**
 * Resolves once the archive's list can be shown. If the archive has locked files, the user must
 * enter its password first.
 */
export async function unlockPreviewArchive(archive: Archive): Promise<void> {
  const { session, task, worker, entries, archiveName } = archive;
  if (!entries.some(({ isEncrypted, isDirectory }) => isEncrypted && !isDirectory)) return;
  assertZipPreviewSize(entries);
  if (session.getPassword(ARCHIVE) !== undefined) return;

  let isWrong = false;
  while (task.isActive()) {
    const password = await task.requestPassword(ARCHIVE, archiveName, isWrong);
    try {
      await task.run(() => worker.verifyPassword(password, entries));
      task.rememberPassword(ARCHIVE, password);
      return;
    } catch (error) {
      if (!task.isActive() || !hasCode(error, 'ERR_WRONG_PASSWORD')) throw error;
      isWrong = true;
    }
  }
  throw cancelled();
}

/** Unpacks one file and returns its address. */
export async function extractPreviewEntry({
  item,
  ...archive
}: Archive & { item: ZipFolderItem }): Promise<string> {
  const { session, task, worker, entries, archiveName } = archive;
  assertZipPreviewSize(entries);
  const isLocked = entries.find(({ path }) => path === item.path)?.isEncrypted;
  let password = isLocked ? session.getPassword(ARCHIVE) : undefined;

  while (task.isActive()) {
    try {
      const uri = await task.run(() => worker.extract(item, entries, password));
      if (password !== undefined) task.rememberPassword(ARCHIVE, password);
      return uri;
    } catch (error) {
      const isWrong = hasCode(error, 'ERR_WRONG_PASSWORD');
      if (!task.isActive() || !(isWrong || hasCode(error, 'ERR_PASSWORD_REQUIRED'))) throw error;
      // Some archives don't mark their encrypted files as such. If this file is one of them, the
      // password that was typed earlier for the archive hasn't been tried on it yet.
      const known = isWrong || password !== undefined ? undefined : session.getPassword(ARCHIVE);
      password = known ?? (await task.requestPassword(ARCHIVE, archiveName, isWrong));
    }
  }
  throw cancelled();
}

const cancelled = () => new CodedError('ERR_CANCELLED', 'ZIP preview cancelled');
