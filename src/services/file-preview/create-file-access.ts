import type { FileCommands } from '@/core/message-commands';
import {
  type FileReference,
  fileCacheKey,
  fileSource,
  fileSourceSize,
} from '@/services/media/cache-keys';
import { whileCopied } from '@/services/media/copies-under-way';
import {
  legacyFile,
  prepareFileShare,
  readableFile,
  readCachedFile,
  storeFile,
} from '@/services/media/file-cache';
import { resolveLocalVideo } from '@/services/media/local-video';
import { assertTransferActive } from '@/services/media/transfer/transfer-cancellation';
import { createFileLoadJobs } from './file-load-jobs';
import type { receiveFile } from './file-transfer';
import { type CurrentIdentity, captureIdentity } from './identity-capture';

export interface FileAccessPorts {
  identity: CurrentIdentity;
  receiveFile: typeof receiveFile;
  sharing: {
    canShareFiles(): Promise<boolean>;
    shareFile(uri: string, options: { title: string; mimeType: string }): Promise<void>;
  };
}

/**
 * Finds a readable copy of a file: in the cache, then the original if this phone has sent the file,
 * then in the folders of earlier app versions. Otherwise the file is downloaded. Whatever was found
 * or downloaded is kept in the cache.
 */
export function createFileAccess(ports: FileAccessPorts): FileCommands {
  const { identity, sharing } = ports;
  const jobs = createFileLoadJobs(identity);

  function findLocally(file: FileReference, name: string, localUri?: string): string | null {
    const own = localUri && resolveLocalVideo(localUri);
    if (own && readableFile(own, fileSourceSize(file))) return own;
    const source = fileSource(file);
    return source.kind === 'single' ? legacyFile(source.ref, name) : null;
  }

  return {
    async resolveFileUri(file, name, localUri, options = {}) {
      const capture = captureIdentity(identity);
      assertTransferActive(options.signal);
      const { owner, generation } = capture;
      const key = `${generation}/${fileCacheKey(owner, file)}`;

      return jobs.loadFile(key, capture, options, async (job) => {
        const cached = readCachedFile(owner, file);
        if (cached) return cached;
        const found = findLocally(file, name, localUri);
        const copy = found
          ? storeFile(owner, file, found, { signal: job.signal })
          : ports.receiveFile(owner, file, job);
        return whileCopied(owner, file, copy);
      });
    },

    async shareFile(file, uri, name, fallbackName, mimeType, signal) {
      const capture = captureIdentity(identity);
      async function step<T>(work: Promise<T>): Promise<T> {
        const result = await work;
        capture.assertCurrent();
        if (signal?.aborted) throw new Error('ERR_FILE_CANCELLED');
        return result;
      }
      if (!(await step(sharing.canShareFiles()))) throw new Error('ERR_FILE_SHARING_UNAVAILABLE');
      const copy = await step(prepareFileShare(capture.owner, file, uri, name, fallbackName));
      await sharing.shareFile(copy, { title: name, mimeType });
    },
  };
}
