import { createRequire } from 'node:module';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createLinkPreviewFetcher } from './link-preview';

const URL = 'https://www.example.org/page';
const TITLE = '<title>A page</title>';
const REF = { ck: 'ck', nonce: 'nonce', sha256: 'a', size: 4 };
const IMAGE = '<meta property="og:image" content="/a.jpg">';
/** The beginning of a PNG. */
const PICTURE = Uint8Array.from(atob('iVBORw0KGgoAAAANSUhEUgAAAAEAAAAB'), (byte) =>
  byte.charCodeAt(0),
);

/** The phones' `URL`. Unlike the one of Node and browsers, it keeps unusual characters in a host. */
const { URL: PhoneUrl } = createRequire(createRequire(import.meta.url).resolve('expo'))(
  'whatwg-url-minimum',
);

function setUp(page: Response | Error, image = new Response('')) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const fetch = vi.fn(async (url: unknown) => {
    if (url !== URL) return image;
    if (page instanceof Error) throw page;
    return page;
  });
  const uploadSealed = vi.fn(async () => REF);
  const { fetchLinkPreview } = createLinkPreviewFetcher({ fetch, uploadSealed });
  return { fetchLinkPreview, fetch, uploadSealed };
}

const html = (body: string, headers: Record<string, string> = {}) =>
  new Response(body, { headers: { 'content-type': 'text/html; charset=utf-8', ...headers } });

test('the picture of a page travels as an object of its own', async () => {
  const { fetchLinkPreview, fetch, uploadSealed } = setUp(html(IMAGE), new Response(PICTURE));
  expect(await fetchLinkPreview(URL)).toEqual({ url: URL, siteName: 'example.org', image: REF });
  const withoutCookies = expect.objectContaining({ credentials: 'omit' });
  expect(fetch.mock.calls).toEqual([
    [URL, withoutCookies],
    ['https://www.example.org/a.jpg', withoutCookies],
  ]);
  expect(uploadSealed).toHaveBeenCalledWith(PICTURE);
});

const AT_HOME = [
  ['http://192.168.1.1/wifi', 'http://100.64.0.1/', 'http://2130706433/', 'http://0x7f.1:8080/'],
  ['http://router/a.png', 'http://router./', 'http://printer.local/', 'http://a.localhost./'],
  [
    'http://[::1]/',
    'http://[fd00::1]/',
    'http://[::ffff:192.168.1.1]/',
    'http://[64:ff9b::a00:1]/',
  ],
  ['http://192.168.1.\u200b1/', 'http://printer.ⓛocal/'],
].flat();

test.each(AT_HOME)('no page makes the phone ask %s', async (address) => {
  const page = html(`${TITLE}<meta property="og:image" content="${address}">`);
  const { fetchLinkPreview, fetch } = setUp(page, new Response(PICTURE));
  expect(await fetchLinkPreview(URL)).toMatchObject({ title: 'A page' });
  expect(fetch).toHaveBeenCalledOnce();
});

test.each([
  'http://1.1.1.1/a',
  'http://[2606:4700::1]/a',
  'https://例え.中国/a',
  'http://a.xn--p1ai/',
])('a page may show the picture at %s', async (address) => {
  const page = html(`<meta property="og:image" content="${address}">`);
  expect(await setUp(page, new Response(PICTURE)).fetchLinkPreview(URL)).toMatchObject({
    image: REF,
  });
});

test('a page in the own network may show a picture from there', async () => {
  const { fetchLinkPreview, fetch } = setUp(html(''), new Response(PICTURE));
  fetch.mockResolvedValueOnce(html('<meta property="og:image" content="http://files.local/a">'));
  expect(await fetchLinkPreview('http://wiki/page')).toMatchObject({ image: REF });
  expect(fetch.mock.lastCall?.[0]).toBe('http://files.local/a');
});

test.each([
  ['a name that anybody can register', 'http://8.b.d.0.1.0.0.2.ip6.arpa/'],
  ['a name with an invisible character', 'http://example.com\u200b/'],
  ['a number with an unusual digit', 'http://157239504②/'],
])('phones take no page under %s for one in the own network', async (_name, address) => {
  vi.stubGlobal('URL', PhoneUrl);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { fetchLinkPreview, fetch } = setUp(html(''), new Response(PICTURE));
  fetch.mockResolvedValueOnce(
    html(`${TITLE}<meta property="og:image" content="http://192.168.1.1/camera">`),
  );
  expect(await fetchLinkPreview(address)).toMatchObject({ title: 'A page' });
  expect(fetch).toHaveBeenCalledOnce();
});

const redirect = (location: string) => new Response(null, { status: 302, headers: { location } });

test('a page is followed to its new address, and its picture is looked for there', async () => {
  const { fetchLinkPreview, fetch } = setUp(html(''));
  fetch
    .mockResolvedValueOnce(redirect('//m.example.org/b/'))
    .mockResolvedValueOnce(html('<meta property="og:image" content="c.jpg">'))
    .mockResolvedValueOnce(new Response(PICTURE));
  expect(await fetchLinkPreview(URL)).toMatchObject({ url: URL, image: REF });
  expect(fetch.mock.calls.map(([url]) => url)).toEqual([
    ...[URL, 'https://m.example.org/b/', 'https://m.example.org/b/c.jpg'],
  ]);
});

test('devices at home with a public name stay out, as all that a page leads to needs HTTPS', async () => {
  const { fetchLinkPreview, fetch } = setUp(html(''));
  fetch
    .mockResolvedValueOnce(redirect('http://m.example.org/b/'))
    .mockResolvedValueOnce(html('<meta property="og:image" content="http://fritz.box/camera">'))
    .mockResolvedValueOnce(redirect('http://nas.example.com/camera'));
  await fetchLinkPreview('http://example.org/page');
  expect(fetch.mock.calls.map(([url]) => url)).toEqual([
    'http://example.org/page',
    'https://m.example.org/b/',
    'https://fritz.box/camera',
    'https://nas.example.com/camera',
  ]);
});

test.each([
  ['into the own network', 'http://192.168.1.1/', 1],
  ['without an end', URL, 21],
])('a page that leads %s has no preview', async (_name, location, requests) => {
  const { fetchLinkPreview, fetch } = setUp(redirect(location));
  expect(await fetchLinkPreview(URL)).toBeNull();
  expect(fetch).toHaveBeenCalledTimes(requests);
});

test('in browsers, which hide redirects, the address that has answered counts', async () => {
  const hidden = Object.defineProperty(new Response(), 'type', { value: 'opaqueredirect' });
  const page = Object.defineProperty(html(TITLE), 'url', { value: 'http://192.168.1.1/' });
  const { fetchLinkPreview, fetch } = setUp(page);
  fetch.mockResolvedValueOnce(hidden);
  expect(await fetchLinkPreview(URL)).toBeNull();
  fetch.mockResolvedValueOnce(hidden).mockResolvedValueOnce(html(TITLE));
  expect(await fetchLinkPreview(URL)).toMatchObject({ title: 'A page' });
});

test('what is no picture is not passed on as one', async () => {
  const { fetchLinkPreview, uploadSealed } = setUp(html(TITLE + IMAGE), new Response('password'));
  expect(await fetchLinkPreview(URL)).toMatchObject({ title: 'A page' });
  expect(uploadSealed).not.toHaveBeenCalled();
});

test.each([
  ['the header', 'text/html; charset=GBK', ''],
  ['the page', 'text/html', '<meta charset="gb2312">'],
])('a page in Chinese writing, as %s tells', async (_name, type, head) => {
  const ascii = (text: string) => [...new TextEncoder().encode(text)];
  const title = [0xd6, 0xd0, 0xb9, 0xfa];
  const page = Uint8Array.from([...ascii(`${head}<title>`), ...title, ...ascii('</title>')]);
  const { fetchLinkPreview } = setUp(new Response(page, { headers: { 'content-type': type } }));
  expect(await fetchLinkPreview(URL)).toMatchObject({ title: '中国' });
});

test('of a page without end just the beginning is read', async () => {
  const piece = new TextEncoder().encode(TITLE + ' '.repeat(10_000));
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(piece) });
  const { fetchLinkPreview } = setUp(
    new Response(endless, { headers: { 'content-type': 'text/html' } }),
  );
  expect(await fetchLinkPreview(URL)).toMatchObject({ title: 'A page' });
});

test('a picture too large is left out', async () => {
  const large = new Uint8Array(307_201);
  large.set(PICTURE);
  const { fetchLinkPreview } = setUp(html(TITLE + IMAGE), new Response(large));
  expect(await fetchLinkPreview(URL)).toEqual({
    ...{ url: URL, title: 'A page', siteName: 'example.org' },
  });
});

test.each([
  ['a page without anything to show', html('')],
  ['a text', new Response(TITLE, { headers: { 'content-type': 'text/plain' } })],
  ['a page too large', html(TITLE, { 'content-length': '4194305' })],
  ['an error', new Response(TITLE, { status: 404, headers: { 'content-type': 'text/html' } })],
  ['a page that may not be read', new TypeError('Failed to fetch')],
])('%s has no preview', async (_name, page) => {
  expect(await setUp(page).fetchLinkPreview(URL)).toBeNull();
});

test('a page that takes too long has none either', async () => {
  vi.useFakeTimers();
  const { fetchLinkPreview, fetch } = setUp(html(''));
  fetch.mockImplementation(
    (_url, { signal }: RequestInit = {}) =>
      new Promise((_, reject) => signal?.addEventListener('abort', () => reject(new Error('end')))),
  );
  const preview = fetchLinkPreview(URL);
  await vi.advanceTimersByTimeAsync(5000);
  expect(await preview).toBeNull();
  vi.useRealTimers();
});
