import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { fileSystem as files } from '@/platform/storage/file-system';
import {
  letter,
  PDF_PASSWORD,
  packedDocument,
  pdf,
  relation,
  slides,
  WORD,
  workbook,
} from './document-fixture';
import { LocalDocumentWebView } from './local-document-web-view';
import type { DocumentKind } from './pages/document-page';
import { PreviewSessionProvider, usePreviewSession } from './preview-session-provider';
import type { DocumentPlace } from './viewer-props';

const PAGES = `${files.cacheFolder}document-preview-v1/`;
const bytesOf = (text: string) => new TextEncoder().encode(text);

/** Opens a document as the preview sheet does, and records what the viewer reports. */
async function open(
  kind: DocumentKind,
  bytes: Uint8Array,
  {
    passwords = [] as string[],
    documentPlace = { current: undefined } as DocumentPlace,
    moves = 0,
  } = {},
) {
  const uri = `${files.cacheFolder}${crypto.randomUUID()}`;
  files.write(uri, bytes);
  const heard: unknown[] = [];

  function Sheet() {
    const session = usePreviewSession();
    useEffect(
      () =>
        session?.subscribe(() => {
          const { passwordPrompt: prompt, phase } = session.getSnapshot();
          if (phase !== 'password' || !prompt) return;
          heard.push(prompt.error ? 'wrong password' : 'password');
          queueMicrotask(() => session.submitPassword(prompt.id, passwords.shift() ?? ''));
        }),
      [session],
    );
    const [query, search] = useState('');
    return (
      <LocalDocumentWebView
        {...{ kind, uri, name: 'Report', documentPlace }}
        zoomPercent={100}
        searchQuery={query}
        searchMove={{ sequence: moves, delta: 1 }}
        onSearchResult={({ current, total }) => query && heard.push(`${current} of ${total}`)}
        onError={(code) => heard.push(code)}
        onReady={() => search(WORD.toLowerCase())}
      />
    );
  }

  const screen = await render(
    <View style={{ height: 600 }}>
      <PreviewSessionProvider sourceKey={uri} onInvalidated={() => {}}>
        <Sheet />
      </PreviewSessionProvider>
    </View>,
  );
  return { heard, screen };
}

test.each<[string, DocumentKind, () => Uint8Array | Promise<Uint8Array>]>([
  ['a PDF', 'pdf', () => pdf(WORD)],
  ['a text', 'text', () => bytesOf(`</script><!--<script>${WORD}`)],
  ['a Word file', 'docx', () => letter(`<w:p><w:r><w:t>${WORD}</w:t></w:r></w:p>`)],
  ['an old Word file', 'doc', () => packedDocument('doc')],
  ['slides', 'pptx', () => slides(WORD)],
  ['old slides', 'ppt', () => packedDocument('ppt')],
  ['a workbook', 'sheet', () => workbook([[], ['', WORD]], 'xlsx')],
  ['an old workbook', 'sheet', () => workbook([[WORD]], 'biff8')],
])('shows %s, and finds a word in it', async (_, kind, bytes) => {
  const { heard, screen } = await open(kind, await bytes());
  await expect.poll(() => heard).toEqual(['1 of 1']);
  expect(files.list(PAGES)).toHaveLength(1);
  await screen.unmount();
  await expect.poll(() => files.list(PAGES)).toEqual([]);
});

test('a document that comes back stands where somebody read it, at the same hit', async () => {
  const lines = 'line\n'.repeat(200);
  const words = `${WORD}\n`.repeat(3);
  const documentPlace: DocumentPlace = { current: undefined };
  const { heard, screen } = await open('text', bytesOf(lines + words + lines), {
    ...{ documentPlace, moves: 1 },
  });
  await expect.poll(() => heard.at(-1)).toBe('2 of 3');
  await expect.poll(() => documentPlace.current).toBeDefined();
  await screen.unmount();
  const left = documentPlace.current;
  // Here the searched words stand at the top, so that jumping to one can't lead to the remembered
  // scroll position by accident.
  const again = await open('text', bytesOf(words + lines + lines), { documentPlace });
  await expect.poll(() => again.heard.at(-1)).toBe('2 of 3');
  await expect.poll(() => documentPlace.current).toEqual(left);
});

test('asks for the password of a PDF until it is right', async () => {
  const bytes = await packedDocument('lockedPdf');
  const passwords = ['wrong', 'auch fälsch', PDF_PASSWORD];
  const { heard } = await open('pdf', bytes, { passwords });
  const prompts = ['password', 'wrong password', 'wrong password'];
  await expect.poll(() => heard).toEqual([...prompts, '1 of 1']);
});

test.each<[string, DocumentKind, () => Uint8Array | Promise<Uint8Array>, string]>([
  ['a damaged PDF', 'pdf', () => bytesOf('%PDF-1.4 and nothing else'), 'PREVIEW_RENDER_FAILED'],
  ['an empty Word file', 'docx', () => new Uint8Array(), 'PREVIEW_RENDER_FAILED'],
  ['a picture named .ppt', 'ppt', () => bytesOf('GIF89a'), 'PREVIEW_RENDER_FAILED'],
  ['slides of which one is listed twice', 'pptx', repeatedSlide, 'PREVIEW_RENDER_FAILED'],
  [
    'a PDF locked in an unknown way',
    'pdf',
    async () => replaced(await packedDocument('lockedPdf'), '/Standard', '/Unheard1'),
    'ERR_PDF_UNSUPPORTED_ENCRYPTION',
  ],
  [
    'a table that no phone can show',
    'sheet',
    () => bytesOf('ID;P\nC;Y1;X1;K"a"\nC;Y60000;X200;K"b"\nE'),
    'PREVIEW_TOO_LARGE',
  ],
])('tells at once that it cannot show %s', async (_, kind, bytes, code) => {
  const { heard } = await open(kind, await bytes());
  await expect.poll(() => heard).toEqual([code]);
  await expect.poll(() => files.list(PAGES)).toEqual([]);
});

/** A presentation without a list of slides. Its relations are read instead, and repeat one slide. */
function repeatedSlide(): Promise<Uint8Array> {
  const listed = ['s1', 's2'].map((id) => relation(id, 'slide', 'slides/slide1.xml'));
  return slides(WORD, '', [], {
    'ppt/presentation.xml': '<presentation/>',
    'ppt/_rels/presentation.xml.rels': `<Relationships>${listed.join('')}</Relationships>`,
  });
}

function replaced(bytes: Uint8Array, from: string, to: string): Uint8Array {
  const text = String.fromCharCode(...bytes).replace(from, to);
  return Uint8Array.from(text, (character) => character.charCodeAt(0));
}
