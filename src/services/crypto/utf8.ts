// Without `ignoreBOM`, the decoder would drop a leading U+FEFF.
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

export const utf8Decode = (bytes: Uint8Array): string => decoder.decode(bytes);
