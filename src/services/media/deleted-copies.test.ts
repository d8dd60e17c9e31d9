import { expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { fileSystem } from '@/platform/storage/file-system';
import {
  deleteConversation,
  deleteMessage,
  replaceMessageRow,
  upsertConversation,
  upsertMessage,
} from '@/services/chat/chat-dao';
import type { ChatMessage } from '@/services/chat/chat-records';
import { frameAlbum, frameMedia } from '@/services/chat/codecs/media-frame';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { sealMedia } from '@/services/crypto/media';
import { bytesToB64 } from '@/services/store/bytes';
import { openAccountDb } from '@/state/db/account-db';
import { stopQueueClock } from '@/state/db/queue-fixture';
import { removeDeletedCopies } from './deleted-copies';
import { readCachedFile, storeFile } from './file-cache';
import { readCachedImage, saveCachedImage } from './image-cache';
import { resolveLocalVideo } from './local-video';
import { voiceNoteFolder } from './voice-cache';
import { createVoicePlayback } from './voice-playback';

const OWNER = canonicalDid('ab'.repeat(16));

const refOf = (digit: string): FrameMediaRef => ({
  ...{ ck: bytesToB64(new Uint8Array(32)), nonce: bytesToB64(new Uint8Array(24)) },
  ...{ sha256: digit.repeat(64), size: 3 },
});

/** A chat with these texts. Each message's id is its index. */
async function setUp(...texts: string[]) {
  vi.spyOn(console, 'log').mockReturnValue();
  stopQueueClock();
  const db = await openAccountDb(OWNER);
  const chat = { id: 'c', did: NOBODY, unread: 0, muted: false, messages: [], hasMore: false };
  await upsertConversation(db, chat, 1);
  const write = (message: Partial<ChatMessage> & Pick<ChatMessage, 'id' | 'text'>) =>
    upsertMessage(db, 'c', { ts: 1, fromMe: false, ...message });
  for (const [id, text] of texts.entries()) await write({ id: rowId(`${id}`), text });
  return { db, write };
}

test('what was deleted leaves no readable copy, but what was forwarded stays', async () => {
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
  const { db, write } = await setUp(...texts, texts[1] ?? '');

  await Promise.all(
    texts.map((_, id) => {
      void deleteMessage(db, 'c', rowId(`${id}`));
      return removeDeletedCopies(db, OWNER);
    }),
  );
  expect(readCachedImage(OWNER, lone)).toBeNull();
  expect(readCachedImage(OWNER, beside)).toBeNull();
  expect(readCachedFile(OWNER, file)).toBeNull();
  expect(readCachedImage(OWNER, shared)).not.toBeNull();

  const linkPreview = { url: 'https://example.org', image: refOf('6') };
  await saveCachedImage(OWNER, linkPreview.image, new Uint8Array(3));
  await write({ id: rowId('l'), text: 'a link', linkPreview });
  await deleteConversation(db, 'c');
  await removeDeletedCopies(db, OWNER);
  expect(readCachedImage(OWNER, linkPreview.image)).toBeNull();
  expect(readCachedImage(OWNER, shared)).toBeNull();
});

test('an own film stays while its message only gets another id', async () => {
  const { db, write } = await setUp();
  const mediaUri = 'pending-video/me/1.mp4';
  const copy = resolveLocalVideo(mediaUri);
  fileSystem.makeFolder(copy.slice(0, copy.lastIndexOf('/') + 1));
  fileSystem.write(copy, new Uint8Array(3));
  const text = frameMedia({ mediaType: 'video', mime: 'video/mp4', ref: refOf('7') });
  const film: ChatMessage = { ...{ id: rowId('draft'), text, mediaUri }, fromMe: true, ts: 1 };
  await write(film);
  // The relay may return a message to its sender before it confirms it. The database then has the
  // message twice.
  await write({ ...film, id: rowId('final'), mediaUri: undefined });
  await replaceMessageRow(db, 'c', rowId('draft'), { ...film, id: rowId('final') });
  await removeDeletedCopies(db, OWNER);
  expect(fileSystem.info(copy)).not.toBeNull();

  await write({ ...film, id: rowId('forwarded'), mediaUri: undefined });
  await deleteMessage(db, 'c', rowId('final'));
  await removeDeletedCopies(db, OWNER);
  expect(fileSystem.info(copy)).toBeNull();
});

test('a voice note that is deleted while it is being decrypted leaves nothing', async () => {
  const { ciphertext, ref } = sealMedia(Uint8Array.of(1, 2, 3));
  const note = { ...ref, ck: bytesToB64(ref.ck), nonce: bytesToB64(ref.nonce) };
  const text = frameMedia({ mediaType: 'voice', mime: 'audio/mp4', ref: note });
  const { db } = await setUp(text);
  const download = createDeferred<Uint8Array>();
  const playback = createVoicePlayback({
    presign: async (sha256) => sha256,
    download: () => download.promise,
  });
  const file = playback.prepareVoicePlaybackUri(OWNER, note, 'audio/mp4', () => true);
  await deleteMessage(db, 'c', rowId('0'));
  await removeDeletedCopies(db, OWNER);
  download.resolve(ciphertext);
  await file;
  await vi.waitFor(() => expect(fileSystem.list(voiceNoteFolder(OWNER))).toEqual([]));
});
