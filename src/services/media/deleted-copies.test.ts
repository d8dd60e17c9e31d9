import { expect, test, vi } from 'vitest';
import {
  deleteConversation,
  deleteMessage,
  upsertConversation,
  upsertMessage,
} from '@/services/chat/chat-dao';
import { frameAlbum, frameMedia } from '@/services/chat/codecs/media-frame';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { bytesToB64 } from '@/services/store/bytes';
import { openAccountDb } from '@/state/db/account-db';
import { stopQueueClock } from '@/state/db/queue-fixture';
import { removeDeletedCopies } from './deleted-copies';
import { readCachedFile, storeFile } from './file-cache';
import { readCachedImage, saveCachedImage } from './image-cache';

const OWNER = `did:zq:${'ab'.repeat(16)}`;

const refOf = (digit: string): FrameMediaRef => ({
  ...{ ck: bytesToB64(new Uint8Array(32)), nonce: bytesToB64(new Uint8Array(24)) },
  ...{ sha256: digit.repeat(64), size: 3 },
});

test('what was deleted leaves no readable copy, but what was forwarded stays', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  stopQueueClock();
  const db = await openAccountDb(OWNER);
  const [lone, shared, file, beside] = ['1', '2', '3', '4'].map(refOf) as [
    FrameMediaRef,
    FrameMediaRef,
    FrameMediaRef,
    FrameMediaRef,
  ];
  const video = { mime: 'video/mp4', ref: refOf('5') };
  const lacking = { mime: 'image/jpeg', ref: { ...lone, sha256: '' } };
  for (const ref of [lone, shared, beside]) await saveCachedImage(OWNER, ref, new Uint8Array(3));
  await storeFile(OWNER, file, new Uint8Array(3));
  const texts = [
    frameMedia({ mediaType: 'image', mime: 'image/jpeg', ref: lone }),
    frameMedia({ mediaType: 'image', mime: 'image/jpeg', ref: shared }),
    frameMedia({ mediaType: 'file', mime: 'text/plain', name: 'notes.txt', ref: file }),
    frameAlbum('video', [video, lacking, { mime: 'image/jpeg', ref: beside }]),
  ];
  const chat = { id: 'c', did: '', unread: 0, muted: false, messages: [], hasMore: false };
  await upsertConversation(db, chat, 1);
  for (const [id, text] of [...texts, texts[1] ?? ''].entries()) {
    await upsertMessage(db, 'c', { id: `${id}`, text, ts: id, fromMe: false });
  }

  await Promise.all(
    texts.map((text, id) => {
      void deleteMessage(db, 'c', `${id}`);
      return removeDeletedCopies(db, OWNER, [{ text }, { text: 'plain' }]);
    }),
  );
  expect(readCachedImage(OWNER, lone)).toBeNull();
  expect(readCachedImage(OWNER, beside)).toBeNull();
  expect(readCachedFile(OWNER, file)).toBeNull();
  expect(readCachedImage(OWNER, shared)).not.toBeNull();

  const linkPreview = { url: 'https://example.org', image: refOf('6') };
  await saveCachedImage(OWNER, linkPreview.image, new Uint8Array(3));
  await upsertMessage(db, 'c', { id: 'l', text: 'a link', ts: 9, fromMe: false, linkPreview });
  await removeDeletedCopies(db, OWNER, await deleteConversation(db, 'c'));
  expect(readCachedImage(OWNER, linkPreview.image)).toBeNull();
});
