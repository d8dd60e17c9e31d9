import { logFailure } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';

/**
 * Runs a task that uses a temporary file, and deletes the file afterwards, even if the task fails.
 */
export async function withTemporaryFile<T>(
  file: string,
  warning: string,
  task: () => Promise<T>,
): Promise<T> {
  try {
    return await task();
  } finally {
    try {
      fileSystem.remove(file);
    } catch (error) {
      logFailure(warning, {})(error);
    }
  }
}
