import { primitives } from '@/platform/primitives';
import { fileSystem } from '@/platform/storage/file-system';
import { b64ToBytes, bytesToHex } from '@/services/store/bytes';
import { avatarKey } from './avatar-ref';

const PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAEElEQVR42mP438AAQQxwFgBf0gj7ZoGl2gAAAABJRU5ErkJggg==';

let pictures = 0;

/** Creates a unique picture, both as a file and as an address for downloading it. */
export function newPicture() {
  pictures += 1;
  const bytes = Uint8Array.of(...b64ToBytes(PNG), pictures);
  const file = `${fileSystem.cacheFolder}picture-${pictures}`;
  fileSystem.write(file, bytes);
  const key = avatarKey(bytesToHex(primitives.sha256(bytes)));
  const url = `data:image/png;base64,${btoa(String.fromCharCode(...bytes))}`;
  return { bytes, file, key, url };
}
