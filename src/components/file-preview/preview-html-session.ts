import { CodedError } from '@/lib/errors';
import { type FileSystem, fileSystem } from '@/platform/storage/file-system';
import { createPreviewFolders } from './preview-folders';

export type PreviewHtmlSession = ReturnType<typeof createPreviewHtmlSession>;

/** Creates the page's HTML, as a whole or in pieces. */
export type CreateHtml = () => Promise<string> | AsyncIterable<string>;

const pageFolders = createPreviewFolders('document-preview-v1');

/** Writes a generated page to a file, from which a web view can load it. */
export function createPreviewHtmlSession({
  files = fileSystem as Pick<FileSystem, 'info' | 'open'>,
  folders = pageFolders,
} = {}) {
  let active = true;
  let folder: string | undefined;
  let preparation: Promise<string> | undefined;
  let disposal: Promise<void> | undefined;

  const isActive = () => active;

  function check(): void {
    if (!active) throw new CodedError('ERR_CANCELLED', 'Preview closed');
  }

  async function writePage(createHtml: CreateHtml): Promise<string> {
    folder = folders.make();
    const html = await createHtml();
    check();
    const uri = `${folder}preview.html`;
    const page = files.open(uri, 'write');
    try {
      for await (const text of typeof html === 'string' ? [html] : html) {
        check();
        await page.writeAsync(new TextEncoder().encode(text));
      }
    } finally {
      page.close();
    }
    check();
    if (!files.info(uri)?.size) throw new Error('PREVIEW_HTML_NOT_READABLE');
    return uri;
  }

  async function removePage(): Promise<void> {
    await preparation?.catch(() => {});
    if (folder) folders.remove(folder);
  }

  return {
    isActive,

    /** Writes the page to a file and returns its address. Later calls return the same address. */
    async prepare(createHtml: CreateHtml): Promise<string> {
      check();
      preparation ??= writePage(createHtml);
      return preparation;
    },

    /** Resolves once the page's file is deleted. */
    dispose(): Promise<void> {
      active = false;
      disposal ??= removePage();
      return disposal;
    },
  };
}
