import { fileBlob } from '@/platform/storage/file-system.web';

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
  const address = URL.createObjectURL(fileBlob(uri));
  return { address, forget: () => URL.revokeObjectURL(address) };
}
