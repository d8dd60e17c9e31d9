import type { FileSystem } from './file-system';

// Both load on first use: a start with nothing to fetch does without them.

export const loadAvatarFileSystem = async (): Promise<FileSystem> =>
  (await import('./file-system')).fileSystem;

export const loadAvatarImage = (): Promise<typeof import('./image')> => import('./image');
