import { expect, test, vi } from 'vitest';
import { openMedia } from '@/services/crypto/media';
import { b64ToBytes } from '@/services/store/bytes';
import { createLinkPreviewFetcher } from './link-preview';

const URL = 'https://www.example.org/page';
const TITLE = '<title>A page</title>';
const IMAGE = '<meta property="og:image" content="/a.jpg">';

function setUp(page: Response | Error, image = new Response('')) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const fetch = vi.fn(async (url: unknown) => {
    if (url !== URL) return image;
    if (page instanceof Error) throw page;
    return page;
  });
  const uploadCiphertext = vi.fn(async (_url: string, _bytes: Uint8Array) => {});
  const presignMedia = vi.fn(async (key: string) => `presigned:${key}`);
  const { fetchLinkPreview } = createLinkPreviewFetcher({
    fetch,
    uploadCiphertext,
    presignMedia,
  });
  return { fetchLinkPreview, fetch, uploadCiphertext };
}

const html = (body: string, headers: Record<string, string> = {}) =>
  new Response(body, { headers: { 'content-type': 'text/html; charset=utf-8', ...headers } });

test('the picture of a page travels sealed', async () => {
  const { fetchLinkPreview, fetch, uploadCiphertext } = setUp(html(IMAGE), new Response('jpeg'));
  const preview = await fetchLinkPreview(URL);
  expect(preview).toMatchObject({ url: URL, siteName: 'example.org', image: { size: 4 } });
  expect(fetch.mock.calls[1]?.[0]).toBe('https://www.example.org/a.jpg');
  const { ck = '', nonce = '', sha256 = '', size = 0 } = preview?.image ?? {};
  const [address, sealed = new Uint8Array()] = uploadCiphertext.mock.calls[0] ?? [];
  expect(address).toBe(`presigned:media/${sha256}`);
  const ref = { ck: b64ToBytes(ck), nonce: b64ToBytes(nonce), sha256, size };
  expect(new TextDecoder().decode(openMedia(sealed, ref))).toBe('jpeg');
});

test('a picture too large is left out', async () => {
  const { fetchLinkPreview } = setUp(html(TITLE + IMAGE), new Response(new Uint8Array(307_201)));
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
