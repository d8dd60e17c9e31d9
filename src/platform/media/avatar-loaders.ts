import type { FileSystem } from '@/platform/storage/file-system';

// Both load on first use: a start with nothing to fetch does without them.

export const loadAvatarFileSystem = async (): Promise<FileSystem> =>
  (await import('@/platform/storage/file-system')).fileSystem;

export const loadAvatarImage = (): Promise<typeof import('./image')> => import('./image');
