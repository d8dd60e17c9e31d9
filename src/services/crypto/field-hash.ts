import { bytesToNumberBE, bytesToNumberLE } from '@noble/curves/utils.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { BN254_FIELD_PRIME as r } from './constants';
import { CryptoError } from './errors';

// The hash functions in this file must give exactly the same results as the zero-knowledge circuits
// that check a login.

const POSEIDON_MAX_INPUTS = 16;
const MIMC_ROUNDS = 110;
const MIMC_SEED = 'seed';
/** Numbers of this many bytes are always smaller than the order of the field. */
const CHUNK_LENGTH = 31;
const FIELD_HEX_LENGTH = 64;

export function poseidon(inputs: bigint[]): bigint {
  if (inputs.length < 1 || inputs.length > POSEIDON_MAX_INPUTS) {
    throw new CryptoError(
      'UNSUPPORTED_POSEIDON_ARITY',
      `Poseidon 仅支持 1..16 个输入，收到 ${inputs.length} 个。`,
    );
  }
  return primitives.poseidon(inputs);
}

/**
 * The MiMC hash of several numbers. Each is hashed together with the result for those before it.
 */
export function mimcHash(inputs: bigint[]): bigint {
  if (inputs.length === 0) {
    throw new CryptoError('INVALID_INPUT', 'MiMC 至少需要 1 个输入。');
  }
  if (!inputs.every((input) => typeof input === 'bigint' && input >= 0n && input < r)) {
    throw new CryptoError('INVALID_INPUT', 'MiMC 输入必须为 [0, r) 内的 BN254 域元素。');
  }
  return inputs.reduce((hash, input) => (mimcPermute(input, hash) + hash + input) % r, 0n);
}

function mimcPermute(input: bigint, key: bigint): bigint {
  let state = input;
  for (const constant of mimcConstants()) {
    const sum = (state + key + constant) % r;
    const square = (sum * sum) % r;
    state = (((square * square) % r) * sum) % r;
  }
  return (state + key) % r;
}

let keptConstants: bigint[] | undefined;

function mimcConstants(): bigint[] {
  if (!keptConstants) {
    let digest = primitives.keccak256(utf8ToBytes(MIMC_SEED));
    keptConstants = Array.from({ length: MIMC_ROUNDS }, () => {
      digest = primitives.keccak256(digest);
      return bytesToFieldBE(digest);
    });
  }
  return keptConstants;
}

export const bytesToFieldBE = (bytes: Uint8Array): bigint => bytesToNumberBE(bytes) % r;

export const bytesToFieldLE = (bytes: Uint8Array): bigint => bytesToNumberLE(bytes) % r;

export const fieldToHex = (element: bigint): string =>
  (element % r).toString(16).padStart(FIELD_HEX_LENGTH, '0');

/** Hashes the bytes as if filled with zeros up to `maxLen`, together with their real length. */
export function hashBytesToFieldWithLen(bytes: Uint8Array, maxLen: number): bigint {
  if (!Number.isInteger(maxLen) || maxLen <= 0) {
    throw new CryptoError('INVALID_INPUT', `maxLen 必须为正整数，收到 ${maxLen}。`);
  }
  if (bytes.length > maxLen) {
    throw new CryptoError('INVALID_INPUT', `字节长度 ${bytes.length} 超过定宽 ${maxLen}。`);
  }

  // The bytes are read in little-endian order, so that zeros at their end don't change the number.
  const chunks = Array.from({ length: Math.ceil(maxLen / CHUNK_LENGTH) }, (_, index) =>
    bytesToFieldLE(bytes.subarray(index * CHUNK_LENGTH, (index + 1) * CHUNK_LENGTH)),
  );
  return poseidon([...chunks, BigInt(bytes.length)]);
}
