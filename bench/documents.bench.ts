import { utils, write } from '@e965/xlsx';
import { build } from 'esbuild';
import { chromium } from 'playwright';
import { servePage } from '../e2e/media-rooms/serve-page.ts';
import { escapeScriptText } from '../src/components/file-preview/pages/page-text.ts';
import { launchOptions } from '../test/chromium.ts';
import type {} from './browser/documents.ts';
import { compare } from './measure.ts';

const PAGES = 500;
const ROWS = 10_000;

const BARE_PDF = `
  import { getDocument, TextLayer } from 'pdfjs-dist/legacy/build/pdf.mjs';
  import 'pdfjs-dist/legacy/build/pdf.worker.mjs';
  const book = await getDocument({ data, useWasm: false }).promise;
  for (let number = 1; number <= book.numPages; number++) {
    const page = await book.getPage(number);
    const container = document.createElement('div');
    document.querySelector('main').append(container);
    const textContentSource = await page.getTextContent();
    const viewport = page.getViewport({ scale: 0.6 });
    await new TextLayer({ textContentSource, container, viewport }).render();
  }`;

const BARE_SHEET = `
  import { read } from '@e965/xlsx';
  read(data, { type: 'array' });`;

const server = await servePage(`${import.meta.dirname}/browser/documents.ts`);
const browser = await chromium.launch(launchOptions);

/** A program that finds the document in its page, and says when it is done. */
async function programOf(source: string): Promise<string> {
  const [imports, work] = [/^ *import .*$/gm, source.replace(/^ *import .*$/gm, '')];
  const { outputFiles } = await build({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `${source.match(imports)?.join('\n')}
        (async () => {
          const base64 = document.querySelector('script[type]').textContent;
          const data = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
          ${work}
          ReactNativeWebView.postMessage('{"type":"ready"}');
        })();`,
    },
    ...{ bundle: true, minify: true, format: 'iife', write: false, external: ['node:*'] },
    define: { 'import.meta.url': '"about:blank"' },
  });
  return escapeScriptText(outputFiles[0]?.text ?? '');
}

/** A new page for each: what one document leaves behind would weigh on the next. */
async function openWith(file: Uint8Array) {
  const page = await browser.newPage({ viewport: { width: 402, height: 874 } });
  await page.goto(`http://localhost:${server.port}`);
  await page.waitForFunction(() => 'previews' in globalThis);
  await page.evaluate(async (base64) => {
    const answer = await fetch(`data:;base64,${base64}`);
    previews.save(new Uint8Array(await answer.arrayBuffer()));
  }, Buffer.from(file).toString('base64'));
  return page;
}

function book(): Uint8Array {
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${PAGES}/Kids[${Array.from({ length: PAGES }, (_, page) => `${4 + 2 * page} 0 R`).join(' ')}]>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ];
  for (let page = 0; page < PAGES; page++) {
    const lines = Array.from(
      { length: 45 },
      (_, line) =>
        `(Page ${page}, line ${line}: the quick brown fox jumps over the lazy dog) Tj T*`,
    );
    const drawing = `BT /F 11 Tf 14 TL 50 780 Td ${lines.join('\n')} ET`;
    objects.push(
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents ${5 + 2 * page} 0 R/Resources<</Font<</F 3 0 R>>>>>>`,
      `<</Length ${drawing.length}>>stream\n${drawing}\nendstream`,
    );
  }
  const body = objects.map((object, index) => `${index + 1} 0 obj${object}\nendobj\n`).join('');
  return Buffer.from(`%PDF-1.4\n${body}trailer<</Root 1 0 R>>`);
}

function table(): Uint8Array {
  const rows = Array.from({ length: ROWS }, (_, row) => [row, `Name ${row}`, row / 7, 'Shanghai']);
  const sheet = utils.aoa_to_sheet(rows);
  return new Uint8Array(write({ SheetNames: ['A'], Sheets: { A: sheet } }, { type: 'array' }));
}

const pdf = await openWith(book());
const barePdf = await programOf(BARE_PDF);
await compare(`a PDF of ${PAGES} pages, against the bare layout of its texts`, {
  work: () => pdf.evaluate(() => previews.show('pdf', 'ready')),
  yardstick: () => pdf.evaluate((program) => previews.showBare(program), barePdf),
  atMost: 1.5,
  rounds: 5,
});
await pdf.close();

const sheet = await openWith(table());
const bareSheet = await programOf(BARE_SHEET);
await compare(`first rows of a sheet of ${ROWS}, against reading it`, {
  work: () => sheet.evaluate(() => previews.show('sheet', 'content-ready')),
  yardstick: () => sheet.evaluate((program) => previews.showBare(program), bareSheet),
  atMost: 1.5,
  rounds: 10,
});

await browser.close();
await server.stop();
