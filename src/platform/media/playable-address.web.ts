import { fileBlob } from '@/platform/storage/file-system.web';

/** By the end of a file's name. All others are films, also those without a name of their own. */
const TYPES = new Map([
  ['aac', 'audio/aac'],
  ['m4a', 'audio/mp4'],
  ['mp3', 'audio/mpeg'],
  ['wav', 'audio/wav'],
  ['mov', 'video/quicktime'],
  ['webm', 'video/webm'],
]);

export interface PlayableAddress {
  address: string;
  forget(): void;
}

/**
 * For an element that plays a file, and needs its address for longer than `viewableAddress` keeps
 * one.
 */
export function playableAddress(uri: string): PlayableAddress {
  if (!uri.startsWith('file:')) return { address: uri, forget: () => {} };
  const blob = fileBlob(uri);
  const extension = uri.slice(uri.lastIndexOf('.') + 1).toLowerCase();
  // Apple's players go by the type, others look into the file.
  const type = TYPES.get(extension) ?? 'video/mp4';
  const address = URL.createObjectURL(blob.slice(0, blob.size, type));
  return { address, forget: () => URL.revokeObjectURL(address) };
}
