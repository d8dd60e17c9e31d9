import type { FileSystem } from '@/platform/storage/file-system';

// The module for pictures loads on first use, so a start without new avatars doesn't load it.

export const loadAvatarFileSystem = async (): Promise<FileSystem> =>
  (await import('@/platform/storage/file-system')).fileSystem;

export const loadAvatarImage = (): Promise<typeof import('./image')> => import('./image');
