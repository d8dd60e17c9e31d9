import type { OfficeKind } from '@/components/file-preview/office-format';
import { PREVIEW_WEB_BOOTSTRAP } from '@/components/file-preview/preview-web-bootstrap';
import { CodedError } from '@/lib/errors';
import { toBase64 } from '@/platform/base64';
import { fileSystem } from '@/platform/storage/file-system';
import { PAGE_VIEWPORT } from './page-text';

export type DocumentKind = OfficeKind | 'pdf' | 'text';

type Script = () => Promise<{ default: string }>;

// `npm install` makes them. Each comes only when such a file is opened.
const word: Script = () => import('@/components/file-preview/page-libraries/word');
const slides: Script = () => import('@/components/file-preview/page-libraries/slides');

const SCRIPTS: Record<DocumentKind, Script[]> = {
  pdf: [() => import('@/components/file-preview/page-libraries/pdf')],
  text: [() => import('@/components/file-preview/page-libraries/text')],
  sheet: [() => import('@/components/file-preview/page-libraries/workbook')],
  docx: [word],
  pptx: [slides],
  doc: [() => import('@/components/file-preview/page-libraries/doc-converter'), word],
  ppt: [() => import('@/components/file-preview/page-libraries/ppt-converter'), slides],
};

/**
 * The text of the page that shows a document. It holds the whole file and all that reads it, as its
 * policy lets it load nothing.
 */
export async function documentPage(
  uri: string,
  kind: DocumentKind,
  isActive: () => boolean,
): Promise<string> {
  const [bytes, ...scripts] = await Promise.all([
    fileSystem.readAsync(uri),
    ...SCRIPTS[kind].map((load) => load()),
  ]);
  if (!isActive()) throw new CodedError('ERR_CANCELLED', 'PREVIEW_CLOSED');
  return documentHtml(
    kind,
    toBase64(bytes),
    scripts.map((script) => script.default),
  );
}

export function documentHtml(kind: DocumentKind, base64: string, scripts: string[]): string {
  // Libraries make markup of what strangers wrote. A script in it doesn't know this, and never runs.
  const nonce = crypto.randomUUID();
  const element = (script: string) => `<script nonce="${nonce}">${script}</script>`;
  return `<!doctype html>
<meta charset="utf-8">
${PAGE_VIEWPORT}
<meta http-equiv="Content-Security-Policy" content="${policyFor(kind, nonce)}">
${element(PREVIEW_WEB_BOOTSTRAP)}
<style>
  body { background: #f5f6fa; margin: 0; }
  #root { box-sizing: border-box; padding: 12px 16px; }
</style>
<div id="root"></div>
<script type="text/plain" id="document">${base64}</script>
${scripts.map(element).join('\n')}`;
}

function policyFor(kind: DocumentKind, nonce: string): string {
  // The converters of old files are WebAssembly.
  const compiling = kind === 'doc' || kind === 'ppt' ? " 'wasm-unsafe-eval'" : '';
  return `default-src 'none'; script-src 'nonce-${nonce}'${compiling}; style-src 'unsafe-inline'; img-src data: blob:; font-src data: blob:; form-action 'none'`;
}
