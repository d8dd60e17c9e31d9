import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { frameContactCard, frameInviteCard } from '@/services/chat/codecs/cards';
import { frameAlbum, frameMedia, type MediaFrame } from '@/services/chat/codecs/media-frame';
import { frameMention } from '@/services/chat/codecs/mentions';
import { frameReply } from '@/services/chat/codecs/reply';
import { DEVICE, rowId } from '@/services/chat/messages/chat-fixture';
import { bubbleKind } from './bubble-kind';

const ref = { ck: 'k', nonce: 'n', sha256: 's', size: 1 };
const media = (mediaType: MediaFrame['mediaType'], more: Partial<MediaFrame> = {}) =>
  frameMedia({ mediaType, mime: 'image/png', ref, ...more });
const item = { mime: 'image/png', ref };
const ann = { did: 'd', start: 0, end: 4 };
const cat = canonicalDid('c'.repeat(32));
const card = frameContactCard({ did: cat });

test.each([
  ['a text', { text: '你好' }, { kind: 'text', body: '你好' }],
  ['a damaged frame', { text: `${card.slice(0, 9)}{` }, { kind: 'unreadable' }],
  [
    'a reply',
    { text: frameReply('好', { id: rowId(`${DEVICE}:1`), sender: 'Ann', digest: '吗' }) },
    { kind: 'text', body: '好', quote: { id: `${DEVICE}:1`, sender: 'Ann', digest: '吗' } },
  ],
  [
    'a mention',
    { text: frameMention('@Ann 好', [ann]) },
    { kind: 'text', body: '@Ann 好', mentions: [ann] },
  ],
  ['a contact card', { text: card }, { kind: 'contact', card: { did: cat } }],
  [
    'an invitation',
    { text: frameInviteCard({ gid: 'a'.repeat(32), ver: 1, name: 'n', count: 2 }) },
    { kind: 'invite' },
  ],
  [
    'a card that can’t be decrypted',
    { text: card, undecryptable: true },
    { kind: 'undecryptable' },
  ],
  ['a voice note', { text: media('voice') }, { kind: 'voice' }],
  ['a file with a local copy', { text: media('file'), mediaUri: 'file:///a' }, { kind: 'file' }],
  ['a picture', { text: media('image') }, { kind: 'media', frame: { mediaType: 'image' } }],
  ['a picture with a caption', { text: media('image', { caption: '看' }) }, { kind: 'album' }],
  ['two pictures', { text: frameAlbum('image', [item, item]) }, { kind: 'album' }],
  ['an album of one', { text: frameAlbum('video', [item]) }, { kind: 'media' }],
  ['a picture on its way', { text: '', mediaUri: 'file:///a' }, { kind: 'media', frame: null }],
])('%s', (_name, message, kind) => {
  expect(bubbleKind(message)).toMatchObject(kind);
});
