/** Shows a document with as little as possible: only its library, in a frame. */
import { toBase64 } from '@/platform/base64';
import { fileSystem } from '@/platform/storage/file-system';
import { openPageFrame } from '@/platform/views/page-frame.web';

const FILE = `${fileSystem.cacheFolder}document`;

const documents = {
  save: (bytes: Uint8Array) => fileSystem.write(FILE, bytes),

  /** Shows the saved document. Content from strangers may be read only inside the frame. */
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
