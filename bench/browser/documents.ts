/**
 * Shows a document without the app: only the library that reads it, in a frame. Benchmarks compare
 * the app's time with this.
 */
import { toBase64 } from '@/platform/base64';
import { fileSystem } from '@/platform/storage/file-system';
import { openPageFrame } from '@/platform/views/page-frame.web';

const FILE = `${fileSystem.cacheFolder}document`;

const documents = {
  save: (bytes: Uint8Array) => fileSystem.write(FILE, bytes),

  /**
   * Shows the document that `save` has stored. `script` reads it in a frame of its own, as in the
   * app, because documents from strangers may be read only there.
   */
  showBare(script: string): Promise<void> {
    const page = new Blob([
      `<main></main><script type="text/plain">${toBase64(fileSystem.read(FILE))}</script>`,
      `<script>${script}</script>`,
    ]);
    return new Promise((resolve, reject) => {
      const onMessage = () => {
        frame.close();
        resolve();
      };
      const handlers = { onMessage, onFailure: reject };
      const frame = openPageFrame(document.body, page, { label: 'document', handlers });
    });
  },
};

declare global {
  var previews: typeof documents;
}

globalThis.previews = documents;
