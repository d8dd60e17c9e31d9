/**
 * Adds `crypto.getRandomValues` and `crypto.randomUUID`. Phones lack both, browsers the second one
 * on pages without TLS.
 */
import { primitives } from '@/platform/primitives';
import { markBootStep } from './boot-clock';

globalThis.crypto ??= {} as Crypto;

crypto.getRandomValues ??= (array) => {
  const { buffer, byteOffset, byteLength } = array as unknown as Uint8Array;
  new Uint8Array(buffer, byteOffset, byteLength).set(primitives.randomBytes(byteLength));
  return array;
};

crypto.randomUUID ??= () => {
  const bytes = primitives.randomBytes(16);
  bytes[6] = ((bytes[6] ?? 0) & 0x0f) | 0x40;
  bytes[8] = ((bytes[8] ?? 0) & 0x3f) | 0x80;
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
  const parts = [hex.slice(0, 8), hex.slice(8, 12), hex.slice(12, 16), hex.slice(16, 20)];
  return [...parts, hex.slice(20)].join('-') as ReturnType<Crypto['randomUUID']>;
};

markBootStep('cryptoPolyfill');
