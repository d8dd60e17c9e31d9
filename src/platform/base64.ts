import { fromByteArray, toByteArray } from 'react-native-quick-base64';

export const toBase64 = (bytes: Uint8Array): string => fromByteArray(bytes);

/** Throws if the text isn't valid base64. */
export const fromBase64 = (text: string): Uint8Array => toByteArray(text);
