/** What the app does between the tap on a file and its first sight, without the sheet around it. */
import { type DocumentKind, documentPage } from '@/components/file-preview/pages/document-page';
import { createPreviewHtmlSession } from '@/components/file-preview/preview-html-session';
import { toBase64 } from '@/platform/base64';
import { fileSystem } from '@/platform/storage/file-system';
import { fileBlob } from '@/platform/storage/file-system.web';
import { openPageFrame } from '@/platform/views/page-frame.web';

const FILE = `${fileSystem.cacheFolder}document`;

const documents = {
  save: (bytes: Uint8Array) => fileSystem.write(FILE, bytes),

  async show(kind: DocumentKind, wanted: 'ready' | 'content-ready'): Promise<void> {
    const page = createPreviewHtmlSession();
    const uri = await page.prepare((isActive) => documentPage(FILE, kind, isActive));
    await whenSaid(wanted, fileBlob(uri));
    await page.dispose();
  },

  /** In a frame as well: nothing that strangers sent is read elsewhere. */
  showBare: (script: string) =>
    whenSaid(
      'ready',
      new Blob([
        `<main></main><script type="text/plain">${toBase64(fileSystem.read(FILE))}</script>`,
        `<script>${script}</script>`,
      ]),
    ),
};

function whenSaid(wanted: string, page: Blob): Promise<void> {
  return new Promise((resolve, reject) => {
    const frame = openPageFrame(document.body, page, {
      onMessage(text) {
        const { type } = JSON.parse(text);
        if (type === 'error') reject(new Error('The document is damaged'));
        if (type !== wanted) return;
        frame.close();
        resolve();
      },
      onFailure: reject,
    });
  });
}

declare global {
  var previews: typeof documents;
}

globalThis.previews = documents;
