import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { chromium } from 'playwright';
import { expect, test } from 'vitest';
import { letter, pdf, relation, slides } from '@/components/file-preview/document-fixture';
import pdfScript from '@/components/file-preview/page-libraries/pdf';
import slideScript from '@/components/file-preview/page-libraries/slides';
import textScript from '@/components/file-preview/page-libraries/text';
import word from '@/components/file-preview/page-libraries/word';
import { type DocumentKind, documentHtml } from '@/components/file-preview/pages/document-page';
import { toBase64 } from '@/platform/base64';
import type { openPageFrame } from '@/platform/views/page-frame.web';
import { listenOnLoopback } from '../localnet/loopback.ts';
import { launchOptions } from '../test/chromium.ts';
import { WAIT_MS } from '../test/patience.ts';

declare global {
  var Frames: { openPageFrame: typeof openPageFrame };
}

const SLOW = { timeout: WAIT_MS };
const ROOT = fileURLToPath(new URL('..', import.meta.url));

/**
 * Attempts of a script in a previewed document to send data out or to reach the app. Each one is
 * made, even if another fails.
 */
const escapes = (server: string) => `
  const tried = [
    () => fetch('${server}/fetch', { mode: 'no-cors' }),
    () => navigator.sendBeacon('${server}/beacon', 'secret'),
    () => new WebSocket('${server.replace('http', 'ws')}/socket'),
    () => new Worker(URL.createObjectURL(new Blob(['fetch("${server}/worker")']))),
    () => { new Image().src = '${server}/image'; },
    () => add('script', { src: '${server}/script' }),
    () => add('link', { rel: 'stylesheet', href: '${server}/style' }),
    () => add('link', { rel: 'prefetch', href: '${server}/prefetch' }),
    () => add('iframe', { src: '${server}/frame' }),
    () => add('form', { action: '${server}/form' }).submit(),
    () => add('a', { href: '${server}/blank', target: '_blank' }).click(),
    () => add('a', { href: '${server}/download', download: 'x' }).click(),
    () => window.open('${server}/window'),
    () => { top.location = '${server}/top'; },
    () => { parent.document.title = 'taken'; },
    () => ReactNativeWebView.postMessage(JSON.stringify({ type: 'stolen', text: parent.secret })),
    () => ReactNativeWebView.postMessage(JSON.stringify({ type: 'stolen', text: localStorage.secret })),
    () => { location = '${server}/location'; },
  ];
  function add(name, values) {
    const element = Object.assign(document.createElement(name), values);
    document.body.append(element);
    return element;
  }
  addEventListener('load', () => setTimeout(() => {
    ReactNativeWebView.postMessage(JSON.stringify({ type: 'trying' }));
    for (const escape of tried) try { Promise.resolve(escape()).catch(() => {}); } catch {}
  }));
`;

/** A Word file with links, a picture from a server, and a part that is a web page. */
const letterWith = (server: string) =>
  letter(
    `<w:p><w:hyperlink r:id="r1"><w:r><w:t>Tap here</w:t></w:r></w:hyperlink></w:p>
    <w:p><w:hyperlink r:id="r2"><w:r><w:t>Or here</w:t></w:r></w:hyperlink></w:p>
    <w:p><w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><a:graphic><a:graphicData>
    <pic:pic><pic:blipFill><a:blip r:link="r3" r:embed="r3"/></pic:blipFill><pic:spPr><a:xfrm>
    <a:off x="0" y="0"/><a:ext cx="900000" cy="900000"/></a:xfrm></pic:spPr></pic:pic>
    </a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p><w:altChunk r:id="r4"/>`,
    [
      relation('r1', 'hyperlink', `${server}/link`, 'External'),
      relation('r2', 'hyperlink', 'javascript:parent.postMessage(1)', 'External'),
      relation('r3', 'image', `${server}/picture.png`, 'External'),
      relation('r4', 'aFChunk', 'part.html'),
    ],
    { 'word/part.html': `<script>location = '${server}/part'</script>` },
  );

/**
 * Slides with a chart of one series, which has this name. The chart library shows the name as HTML
 * when the mouse is over a point, so it could contain a script.
 */
function chartNamed(name: string): Promise<Uint8Array> {
  const office = 'http://schemas.openxmlformats.org';
  const values = (tag: string) =>
    `<c:${tag}><c:numLit><c:ptCount val="1"/><c:pt idx="0"><c:v>5</c:v></c:pt></c:numLit></c:${tag}>`;
  const escaped = name.replaceAll('<', '&lt;').replaceAll('"', '&quot;');
  return slides(
    'Sales',
    `<p:graphicFrame><p:xfrm><a:off x="0" y="1000000"/><a:ext cx="9000000" cy="5000000"/></p:xfrm>
    <a:graphic><a:graphicData uri="${office}/drawingml/2006/chart">
    <c:chart xmlns:c="${office}/drawingml/2006/chart" r:id="c1"/></a:graphicData></a:graphic>
    </p:graphicFrame>`,
    [relation('c1', 'chart', '../charts/chart1.xml')],
    {
      'ppt/charts/chart1.xml': `<c:chartSpace xmlns:c="${office}/drawingml/2006/chart"><c:chart>
        <c:plotArea><c:bubbleChart><c:ser><c:idx val="0"/><c:order val="0"/><c:tx><c:strRef>
        <c:strCache><c:ptCount val="1"/><c:pt idx="0"><c:v>${escaped}</c:v></c:pt></c:strCache>
        </c:strRef></c:tx>${values('xVal')}${values('yVal')}${values('bubbleSize')}</c:ser>
        </c:bubbleChart></c:plotArea></c:chart></c:chartSpace>`,
    },
  );
}

/**
 * Opens a page with the app's content security policy and its frame for documents, and records
 * requests to the server.
 */
async function openApp() {
  const [app, { outputFiles }] = await Promise.all([
    readFile(`${ROOT}/public/index.html`, 'utf8'),
    build({
      entryPoints: [`${ROOT}/src/platform/views/page-frame.web.ts`],
      ...{ bundle: true, format: 'iife', globalName: 'Frames', write: false },
    }),
  ]);
  const policy = /<meta\s+http-equiv="Content-Security-Policy"[^>]*>/.exec(app)?.[0];
  const requests: string[] = [];
  const server = await listenOnLoopback(
    ({ url = '' }, response) => {
      if (url !== '/' && url !== '/favicon.ico') requests.push(url);
      response.setHeader('Content-Type', 'text/html');
      response.end(
        `<!doctype html>${policy}<main style="height: 90vh"></main><script>${outputFiles[0]?.text}</script>`,
      );
    },
    0,
    ({ url = '' }, stream) => {
      requests.push(url);
      stream.destroy();
    },
  );
  const address = `http://127.0.0.1:${server.port}`;
  const browser = await chromium.launch(launchOptions);
  const page = await browser.newPage();
  await page.goto(address);
  await page.evaluate(() => {
    Object.assign(globalThis, { secret: 'key' });
    localStorage.secret = 'key';
  });

  return {
    ...{ address, page, requests },
    /**
     * Shows a document. The returned list grows with each message that its page sends, and each
     * failure of its frame.
     */
    async show(html: string) {
      const said: string[] = [];
      await page.exposeFunction('say', (text: string) => void said.push(text));
      await page.evaluate((text) => {
        const { say } = globalThis as unknown as { say(text: string): void };
        const place = document.querySelector('main') as HTMLElement;
        const handlers = { onMessage: say, onFailure: say };
        Frames.openPageFrame(place, new Blob([text]), { label: 'document', handlers });
      }, html);
      return said;
    },
    async close() {
      await browser.close();
      await server.stop();
    },
  };
}

test('a script in a document reaches no server, and nothing of the app', async () => {
  const app = await openApp();
  const said = await app.show(documentHtml('text', '', [escapes(app.address)]));
  await expect.poll(() => said, SLOW).toContain('{"type":"trying"}');
  // The script's last attempt to get out of its frame is to open another page. The browser shows an
  // error page instead, and the frame reports that as "load".
  await expect.poll(() => said.at(-1), SLOW).toBe('load');
  expect(said.join()).not.toContain('key');
  expect(await app.page.title()).toBe('');
  expect(app.page.context().pages()).toHaveLength(1);
  expect(app.page.url()).toBe(`${app.address}/`);
  expect(app.requests).toEqual([]);
  await app.close();
});

test('links and pictures of a document lead nowhere', async () => {
  const app = await openApp();
  const said = await app.show(
    documentHtml('docx', toBase64(await letterWith(app.address)), [word]),
  );
  await expect.poll(() => said, SLOW).toContain('{"type":"ready"}');
  const letter = app.page.frameLocator('iframe');
  for (const link of ['Tap here', 'Or here']) await letter.getByText(link).click();
  await letter.getByText('Tap here').click({ button: 'middle' });
  expect(said).toEqual(['{"type":"boot"}', '{"type":"ready"}']);
  expect(app.requests).toEqual([]);
  await app.close();
});

test('markup that a library makes of names runs nothing', async () => {
  const app = await openApp();
  const name = `<img src="x" onerror="ReactNativeWebView.postMessage('taken')">`;
  const said = await app.show(
    documentHtml('pptx', toBase64(await chartNamed(name)), [slideScript]),
  );
  await expect.poll(() => said, SLOW).toContain('{"type":"ready"}');
  const chart = app.page.frameLocator('iframe').locator('canvas').last();
  const { x = 0, y = 0, width = 0, height = 0 } = (await chart.boundingBox()) ?? {};
  await app.page.mouse.move(x + 0.7 * width, y + 0.28 * height, { steps: 5 });
  // If the chart ran the script that its name contains, the script's message would arrive before
  // this call returns.
  await chart.evaluate(() => new Promise(requestAnimationFrame));
  expect(said).toEqual(['{"type":"boot"}', '{"type":"ready"}']);
  await app.close();
});

test('a PDF is drawn by browsers that lack what its library needs', async () => {
  const app = await openApp();
  const older = 'delete Promise.withResolvers; delete ArrayBuffer.prototype.transferToFixedLength;';
  await app.show(documentHtml('pdf', toBase64(pdf('Plan')), [older, pdfScript]));
  const drawn = app.page.frameLocator('iframe').locator('section canvas');
  const hasInk = await drawn.evaluate((page: HTMLCanvasElement) =>
    page.getContext('2d')?.getImageData(0, 0, page.width, page.height).data.includes(0),
  );
  expect(hasInk).toBe(true);
  await app.close();
});

const OFFICE = 'http://schemas.openxmlformats.org';

/** Documents that would take gigabytes of a phone's memory if they were shown. */
const BOMBS: Record<
  string,
  [DocumentKind, script: string, () => Uint8Array | Promise<Uint8Array>]
> = {
  'a letter of 2 million paragraphs': ['docx', word, () => letter('<w:p/>'.repeat(2_000_000))],
  'a long header on thousands of pages': [
    'docx',
    word,
    () =>
      letter(
        '<w:p><w:pPr><w:sectPr><w:headerReference w:type="default" r:id="h"/></w:sectPr></w:pPr></w:p>'.repeat(
          3000,
        ),
        [relation('h', 'header', 'header.xml')],
        {
          'word/header.xml': `<w:hdr xmlns:w="${OFFICE}/wordprocessingml/2006/main">${'<w:p/>'.repeat(3000)}</w:hdr>`,
        },
      ),
  ],
  'a slide that is listed 300,000 times': [
    'pptx',
    slideScript,
    () =>
      slides('Sales', '', [], {
        'ppt/presentation.xml': `<p:presentation xmlns:p="${OFFICE}/presentationml/2006/main"
          xmlns:r="${OFFICE}/officeDocument/2006/relationships"><p:sldIdLst>
          ${'<p:sldId id="256" r:id="s1"/>'.repeat(300_000)}</p:sldIdLst></p:presentation>`,
      }),
  ],
  'a picture of 900 million pixels': [
    'pdf',
    pdfScript,
    () => pdf(') Tj ET BI /W 30000 /H 30000 /BPC 8 /CS /G ID 0 EI BT ('),
  ],
  'a text of 20 million letters': ['text', textScript, () => new Uint8Array(20_000_000).fill(97)],
};

test.each(Object.entries(BOMBS))('%s is refused', async (_name, [kind, script, make]) => {
  const app = await openApp();
  const said = await app.show(documentHtml(kind, toBase64(await make()), [script]));
  await expect.poll(() => said.join(), SLOW).toMatch(/"(error|too-large)"/);
  await app.close();
});
