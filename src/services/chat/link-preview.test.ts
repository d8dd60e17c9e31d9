import { expect, test } from 'vitest';
import {
  displayHost,
  FETCH_MAX_BYTES,
  firstUrl,
  isPreviewWorthSending,
  ogImageUrl,
  parseOgTags,
} from './link-preview';

const PAGE = 'https://www.example.org/a/b';

test.each([
  ['看(https://a.b/c?d=1)很好', 'https://a.b/c?d=1'],
  ['https://a.b/c你好', 'https://a.b/c'],
  ['see [HTTPS://A.B] and http://c.d', 'https://a.b/'],
  ['"http://a.b/x"', 'http://a.b/x'],
  ['ftp://a.b mailto:a@b.c a.b', null],
  ['http://:', null],
])('the link in %j', (text, url) => {
  expect(firstUrl(text)).toBe(url);
});

test('a host is shown without "www."', () => {
  expect(displayHost('https://WWW.Example.org:8080/a')).toBe('example.org:8080');
  expect(displayHost('no address')).toBe('');
});

test.each([
  [
    `<META content="It's &quot;new&quot; &amp;lt; &#233;&#128512; &#039;&#X27;" property='og:title'>
     <meta name=description><meta name="Description" content=" About "><title>no</title>`,
    { title: `It's "new" &lt; é😀 ''`, desc: 'About', siteName: 'example.org' },
  ],
  [
    '<meta content="second" name="og:title"><meta property="og:title" content="first > all">',
    { title: 'first > all', siteName: 'example.org' },
  ],
  [
    '<head><TITLE lang="de">\n Über uns \n</TITLE><svg><title>x</title>',
    { title: 'Über uns', siteName: 'example.org' },
  ],
  [
    `<meta property="og:site_name" content="Site"><meta property="og:title" content="${'t'.repeat(150)}">
     <meta name="description" content="${'d'.repeat(199)}😀">`,
    { title: 't'.repeat(100), desc: 'd'.repeat(199), siteName: 'Site' },
  ],
  ['<meta property="og:title" content=" "><title>open', { siteName: 'example.org' }],
  ['<title>Gr\ufffd\ufffde</title>', { siteName: 'example.org' }],
])('what a page says: %#', (html, preview) => {
  const read = parseOgTags(html, PAGE);
  expect(read).toEqual({ url: PAGE, ...preview });
  expect(isPreviewWorthSending(read)).toBe('title' in preview);
});

test.each([
  ['../pic.png', 'https://www.example.org/pic.png'],
  ['http://cdn.example/1.jpg', 'http://cdn.example/1.jpg'],
  ['data:image/png;base64,AAAA', null],
  ['http://[', null],
  ['/a.jpg?w=1&amp;s=2', 'https://www.example.org/a.jpg?w=1&s=2'],
])('the picture at %s', (content, url) => {
  expect(ogImageUrl(`<meta property="og:image" content="${content}">`, PAGE)).toBe(url);
  expect(ogImageUrl('', PAGE)).toBeNull();
});

test.each([
  ...['<meta ', '<meta "', "<meta a='", '<title>', '<title ', '<meta a=', '&#', 'name="" '],
])('a page made of %s ends soon', { timeout: 5000 }, (piece) => {
  const rest = piece.repeat((16 * FETCH_MAX_BYTES) / piece.length);
  expect(parseOgTags(`<meta ${rest}>`, PAGE)).toEqual({ url: PAGE, siteName: 'example.org' });
});
