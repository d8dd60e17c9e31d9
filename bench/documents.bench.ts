import { utils, write } from '@e965/xlsx';
import { build } from 'esbuild';
import { chromium, type Page } from 'playwright';
import { servePage } from '../e2e/media-rooms/serve-page.ts';
import { escapeScriptText } from '../src/components/file-preview/pages/page-text.ts';
import { launchOptions } from '../test/chromium.ts';
import type {} from './browser/documents.ts';
import { openApp } from './browser/open-app.ts';
import { compare, sized } from './measure.ts';

const PAGES = sized(500, 10);
const ROWS = sized(10_000, 100);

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

/**
 * Bundles a script for a document's page. It reads the document's bytes from the page, runs
 * `source` with them, and then reports "ready".
 */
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

/** Each document gets a new page, because what one leaves in memory would slow down the next. */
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

/** Opens a conversation that contains a file, which the phone has already downloaded. */
async function openChatWith(phone: Page, name: string, file: Uint8Array): Promise<void> {
  await phone.evaluate(
    async ({ name, base64 }) => {
      const { chats, files } = appStores();
      const bytes = await (await fetch(`data:;base64,${base64}`)).arrayBuffer();
      const sha256 = String(bytes.byteLength).padStart(64, '0');
      const ref = { ck: 'ck', nonce: 'nonce', sha256, size: bytes.byteLength };
      await files.storeFile(chats.authSnapshot().did, ref, new Uint8Array(bytes));
      const frame = { ref, mediaType: 'file', mime: '', name };
      await openTalk([`\0\0media:${JSON.stringify(frame)}`]);
    },
    { name, base64: Buffer.from(file).toString('base64') },
  );
  await fileCard(phone, name).waitFor();
}

const fileCard = (phone: Page, name: string) =>
  phone.getByRole('button', { name: name.slice(0, name.indexOf('.')) });

/**
 * Taps on a file in the chat, and waits until its preview sends the app a message of type `wanted`.
 */
const tap = (phone: Page, name: string, wanted: string) =>
  fileCard(phone, name).evaluate(
    (card, wanted) =>
      new Promise<void>((resolve) => {
        const opening = new AbortController();
        addEventListener(
          'message',
          ({ ports: [port] }) => {
            if (!port) return;
            opening.abort();
            port.addEventListener('message', ({ data }) => {
              if (data && JSON.parse(data).type === wanted) resolve();
            });
          },
          opening,
        );
        (card as HTMLElement).click();
      }),
    wanted,
  );

async function closeSheet(phone: Page): Promise<void> {
  const sheet = phone.getByRole('dialog');
  if ((await sheet.count()) === 0) return;
  await phone.keyboard.press('Escape');
  await sheet.waitFor({ state: 'detached' });
}

const { openPhone, close } = await openApp();
const phone = await openPhone();

const pdf = await openWith(book());
const barePdf = await programOf(BARE_PDF);
await openChatWith(phone, 'Book.pdf', book());
const pdfAgainstLayout = {
  yardstick: () => pdf.evaluate((program) => previews.showBare(program), barePdf),
  prepare: () => closeSheet(phone),
  atMost: 1.5,
  rounds: 5,
};
await compare(`a PDF of ${PAGES} pages, from the tap, against the bare layout of its texts`, {
  ...pdfAgainstLayout,
  work: () => tap(phone, 'Book.pdf', 'ready'),
});
await compare('its first page', {
  ...pdfAgainstLayout,
  work: () => tap(phone, 'Book.pdf', 'content-ready'),
});
await pdf.close();

const sheet = await openWith(table());
const bareSheet = await programOf(BARE_SHEET);
await openChatWith(phone, 'Rows.xlsx', table());
await compare(`first rows of a sheet of ${ROWS}, from the tap, against reading it`, {
  work: () => tap(phone, 'Rows.xlsx', 'content-ready'),
  yardstick: () => sheet.evaluate((program) => previews.showBare(program), bareSheet),
  prepare: () => closeSheet(phone),
  atMost: 1.5,
  rounds: 10,
});

await close();
await browser.close();
await server.stop();
