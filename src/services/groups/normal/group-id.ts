import { bytesToHex } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';

export const newGroupId = (): string => bytesToHex(primitives.randomBytes(16));
