import JSZip from 'jszip';

/** All parts of a document together. */
const MAX_BYTES = 256 * 1024 * 1024;

/** The package's own types leave this out. */
interface Part {
  internalStream(type: 'uint8array'): JSZip.JSZipStreamHelper<Uint8Array>;
}

/**
 * Fails for a document that would fill the phone's memory: a megabyte may hold a thousand. What it
 * states of its sizes counts for nothing.
 */
export async function limitUnpackedSize(document: Uint8Array, maxBytes = MAX_BYTES): Promise<void> {
  // Older formats aren't packed, and a damaged file is the reader's to refuse.
  const { files } = await JSZip.loadAsync(document).catch(() => ({ files: {} }));
  let left = maxBytes;
  for (const part of Object.values(files)) {
    const stream = (part as unknown as Part).internalStream('uint8array');
    await new Promise<unknown>((resolve, reject) => {
      stream
        .on('data', ({ length }) => {
          left -= length;
          if (left >= 0) return;
          stream.pause();
          reject(new Error('The document is too large'));
        })
        .on('error', resolve)
        .on('end', () => resolve(undefined))
        .resume();
    });
  }
}
