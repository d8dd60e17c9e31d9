// By default a leading U+FEFF would be dropped.
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

export const utf8Decode = (bytes: Uint8Array): string => decoder.decode(bytes);
