/**
 * Reads a blob synchronously, which browsers don't offer. A synchronous request does it, but it
 * returns only text. So the text's encoding has to be one that keeps every byte.
 */
export function readBlob(blob: Blob): Uint8Array {
  // If the text began with a byte-order mark, the browser would ignore the chosen encoding. The
  // added first byte prevents that.
  const address = URL.createObjectURL(
    new Blob([new Uint8Array(1), blob], { type: 'text/plain; charset=x-user-defined' }),
  );
  try {
    const request = new XMLHttpRequest();
    request.open('GET', address, false);
    request.send();
    const text = request.responseText;
    const bytes = new Uint8Array(text.length - 1);
    for (let index = 0; index < bytes.length; index++) bytes[index] = text.charCodeAt(index + 1);
    return bytes;
  } finally {
    URL.revokeObjectURL(address);
  }
}
