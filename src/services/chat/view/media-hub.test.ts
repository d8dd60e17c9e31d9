import { expect, test } from 'vitest';
import type { ChatMessage } from '@/services/chat/chat-records';
import { frameAlbum } from '@/services/chat/codecs/media-frame';
import { frameReply } from '@/services/chat/codecs/reply';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { collectLinks, collectMedia } from './media-hub';

const t = (text: string, params: object = {}) => `${text} ${Object.values(params).join('-')}`;

const item = (name: string) => ({
  mime: 'image/jpeg',
  ref: { ck: 'k', nonce: 'n', sha256: name, size: 9 },
});

const said = (id: string, text: string, date: Date, more: Partial<ChatMessage> = {}) =>
  ({ id, text, ts: date.getTime(), ...more }) as ChatMessage;

const january = new Date(2026, 0, 31, 23, 59);
const february = new Date(2026, 1, 1, 0, 1);

test('pictures stand under their month, the newest first, and unfinished ones are missing', () => {
  const album = [item('a'), item(''), item('b')];
  const messages = [
    said('1', frameAlbum('image', album), january, { mediaUris: ['x', 'y', 'z'] }),
    said('2', frameAlbum('voice', [item('c')]), january),
    said('3', frameAlbum('image', [item('d')]), january, { undecryptable: true }),
    said('4', frameAlbum('video', [item('e')]), february),
    said('5', frameAlbum('file', [item('f')]), february),
  ];
  const seen = collectMedia(messages, 'media', t).map(({ title, entries }) => [
    title,
    ...entries.map(({ msgId, index, localUri }) => [msgId, index, localUri]),
  ]);
  expect(seen).toEqual([
    ['{y} 年 {mon} 月 2026-2', ['4', 0, undefined]],
    ['{y} 年 {mon} 月 2026-1', ['1', 0, 'x'], ['1', 2, 'z']],
  ]);
  expect(collectMedia(messages, 'file', t)).toMatchObject([{ entries: [{ msgId: '5' }] }]);
});

test('each link that somebody wrote counts, and one with a preview only once', () => {
  const linkPreview = { url: 'https://a.example/', title: 'A' };
  const quote = { id: rowId('2'), sender: 'did:zq:x', digest: 'https://c.example/' };
  const text = 'https://a.example/ https://www.b.example/ https://a.example/';
  const messages = [
    said('1', text, january, { linkPreview }),
    said('2', 'https://c.example/ https://c.example/', february),
    said('3', frameAlbum('image', [item('a')], 'https://d.example/'), february),
    said('4', frameReply('https://e.example/\nsee?', quote), january),
  ];
  const links = collectLinks(messages, t).flatMap(({ entries }) => entries);
  const bare = { url: 'https://c.example/', siteName: 'c.example' };
  expect(links.map(({ preview }) => preview)).toEqual([
    bare,
    bare,
    linkPreview,
    { url: 'https://www.b.example/', siteName: 'b.example' },
    { url: 'https://e.example/', siteName: 'e.example' },
  ]);
});
