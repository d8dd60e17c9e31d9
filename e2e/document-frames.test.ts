import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import JSZip from 'jszip';
import { chromium } from 'playwright';
import { expect, test } from 'vitest';
import word from '@/components/file-preview/page-libraries/word';
import { documentHtml } from '@/components/file-preview/pages/document-page';
import type { openPageFrame } from '@/platform/views/page-frame.web';
import { listenOnLoopback } from '../localnet/loopback.ts';
import { launchOptions } from '../test/chromium.ts';

declare global {
  var Frames: { openPageFrame: typeof openPageFrame };
}

const ROOT = fileURLToPath(new URL('..', import.meta.url));

/** Every way out that a script has. Each is tried, whatever becomes of the others. */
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

/** A Word file with a link, a picture that lies elsewhere, and a part that is a web page. */
async function letterWith(server: string): Promise<string> {
  const office = 'http://schemas.openxmlformats.org';
  const relation = (id: string, type: string, target: string, mode = 'External') =>
    `<Relationship Id="${id}" Type="${office}/officeDocument/2006/relationships/${type}"
      Target="${target}" TargetMode="${mode}"/>`;
  const relations = (...list: string[]) =>
    `<Relationships xmlns="${office}/package/2006/relationships">${list.join('')}</Relationships>`;
  const zip = new JSZip();
  zip.file(
    '[Content_Types].xml',
    `<Types xmlns="${office}/package/2006/content-types">
      <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
      <Default Extension="xml" ContentType="application/xml"/>
      <Default Extension="html" ContentType="text/html"/></Types>`,
  );
  zip.file(
    '_rels/.rels',
    relations(relation('r1', 'officeDocument', 'word/document.xml', 'Internal')),
  );
  zip.file(
    'word/_rels/document.xml.rels',
    relations(
      relation('r1', 'hyperlink', `${server}/link`),
      relation('r2', 'image', `${server}/picture.png`),
      relation('r3', 'aFChunk', 'part.html', 'Internal'),
      relation('r4', 'hyperlink', 'javascript:parent.postMessage(1)'),
    ),
  );
  zip.file(
    'word/part.html',
    `<script>location = '${server}/part'</script><img src="${server}/part.png">`,
  );
  zip.file(
    'word/document.xml',
    `<w:document xmlns:w="${office}/wordprocessingml/2006/main"
      xmlns:r="${office}/officeDocument/2006/relationships"
      xmlns:wp="${office}/drawingml/2006/wordprocessingDrawing"
      xmlns:a="${office}/drawingml/2006/main" xmlns:pic="${office}/drawingml/2006/picture"><w:body>
      <w:p><w:hyperlink r:id="r1"><w:r><w:t>Tap here</w:t></w:r></w:hyperlink></w:p>
      <w:p><w:hyperlink r:id="r4"><w:r><w:t>Or here</w:t></w:r></w:hyperlink></w:p>
      <w:p><w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><a:graphic>
        <a:graphicData uri="${office}/drawingml/2006/picture"><pic:pic><pic:blipFill>
        <a:blip r:link="r2" r:embed="r2"/></pic:blipFill><pic:spPr><a:xfrm><a:off x="0" y="0"/>
        <a:ext cx="900000" cy="900000"/></a:xfrm></pic:spPr></pic:pic></a:graphicData></a:graphic>
        </wp:inline></w:drawing></w:r></w:p>
      <w:altChunk r:id="r3"/></w:body></w:document>`,
  );
  return zip.generateAsync({ type: 'base64' });
}

/** A page under the app's own policy, with the frame that the app uses, and what reaches the server. */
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
      response.end(`<!doctype html>${policy}<main></main><script>${outputFiles[0]?.text}</script>`);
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
    /** Gives what the page says, which grows. */
    async show(html: string) {
      const said: string[] = [];
      await page.exposeFunction('say', (text: string) => void said.push(text));
      await page.evaluate((text) => {
        const { say } = globalThis as unknown as { say(text: string): void };
        const place = document.querySelector('main') as HTMLElement;
        Frames.openPageFrame(place, text, { onMessage: say, onFailure: say });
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
  await expect.poll(() => said).toContain('{"type":"trying"}');
  // The last way out leads to an empty page, which counts as a failure.
  await expect.poll(() => said.at(-1)).toBe('load');
  expect(said.join()).not.toContain('key');
  expect(await app.page.title()).toBe('');
  expect(app.page.context().pages()).toHaveLength(1);
  expect(app.page.url()).toBe(`${app.address}/`);
  expect(app.requests).toEqual([]);
  await app.close();
});

test('links and pictures of a document lead nowhere', async () => {
  const app = await openApp();
  const said = await app.show(documentHtml('docx', await letterWith(app.address), [word]));
  await expect.poll(() => said).toContain('{"type":"ready"}');
  const letter = app.page.frameLocator('iframe');
  for (const link of ['Tap here', 'Or here']) await letter.getByText(link).click();
  await letter.getByText('Tap here').click({ button: 'middle' });
  expect(said).toEqual(['{"type":"boot"}', '{"type":"ready"}']);
  expect(app.requests).toEqual([]);
  await app.close();
});
