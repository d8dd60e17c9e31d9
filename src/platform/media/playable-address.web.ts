import { fileBlob } from '@/platform/storage/file-system.web';

/** Types by file extension. All other files count as videos, also those without an extension. */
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
 * The address under which an audio or video element can play a file. Unlike the one from
 * `viewableAddress` it is valid until `forget` is called.
 */
export function playableAddress(uri: string): PlayableAddress {
  if (!uri.startsWith('file:')) return { address: uri, forget: () => {} };
  const blob = fileBlob(uri);
  const extension = uri.slice(uri.lastIndexOf('.') + 1).toLowerCase();
  // Apple's players need the right type. Others look into the file.
  const type = TYPES.get(extension) ?? 'video/mp4';
  const address = URL.createObjectURL(blob.slice(0, blob.size, type));
  return { address, forget: () => URL.revokeObjectURL(address) };
}
