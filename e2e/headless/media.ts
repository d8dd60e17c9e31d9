import { createHash } from 'node:crypto';
import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { imageSize } from '@/platform/media/image';
import { fileSystem } from '@/platform/storage/file-system';
import { type MediaFrame, mediaFrameItems, parseMedia } from '@/services/chat/codecs/media-frame';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import { mimeFromUri } from '@/services/chat/codecs/mime';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { receiveFile } from '@/services/file-preview/file-transfer';
import { resolveImageUri } from '@/services/media/access/image-access';
import { resolveVideoUri } from '@/services/media/access/video-access';
import type { AlbumItem, MediaSendResult } from '@/services/media/sending/media-outgoing-types';
import { prepareVoicePlaybackUri } from '@/services/media/voice-playback';
import { currentIdentity } from '@/state/accounts';
import * as chats from '@/state/chats';
import { conversationOf, talk } from './chats.ts';

const PIECE = 1024 * 1024;

/** Creates a file on the phone. Its content depends on its name, so that files differ. */
function makeFile(name: string, size: number): string {
  const uri = `${fileSystem.cacheFolder}${encodeURIComponent(name)}`;
  const file = fileSystem.open(uri, 'write');
  const seed = createHash('sha256').update(name).digest();
  for (let at = 0; at < size; at += PIECE) {
    file.write(
      Buffer.alloc(Math.min(PIECE, size - at), Buffer.concat([seed, Buffer.of(at / PIECE)])),
    );
  }
  file.close();
  return uri;
}

/** Returns the digest of the file that other commands create for this name and size. */
export const digestOfFile = (name: string, size: number): string => digestOf(makeFile(name, size));

export function sendAlbum(
  peer: string,
  files: readonly [name: string, size: number][],
  caption?: string,
): Promise<MediaSendResult> {
  const items = files.map(([name, size]) => {
    const mime = mimeFromUri(name);
    const isVideo = mime.startsWith('video/');
    return { uri: makeFile(name, size), mime, w: 40, h: 30, ...(isVideo && { durationMs: 1000 }) };
  });
  return chats.sendAlbumMessage(conversationOf(peer), items, caption);
}

/** Sends real pictures. The other commands send files that only have the name of a picture. */
export async function sendPictures(
  peer: string,
  pictures: readonly Uint8Array[],
  caption?: string,
): Promise<MediaSendResult> {
  const items = pictures.map(async (bytes) => {
    const uri = `${fileSystem.cacheFolder}${hashOf(bytes)}.png`;
    fileSystem.write(uri, bytes);
    const { width: w, height: h } = await imageSize(uri);
    return { uri, mime: 'image/png', w, h };
  });
  return chats.sendAlbumMessage(conversationOf(peer), await Promise.all(items), caption);
}

/** Sends a file with this content, or with generated content of this size. */
export function sendFile(
  peer: string,
  name: string,
  content: number | Uint8Array,
): Promise<MediaSendResult> {
  const uri = makeFile(name, typeof content === 'number' ? content : 0);
  if (typeof content !== 'number') fileSystem.write(uri, content);
  const details = { kind: 'file', name } as const;
  return chats.sendMediaMessage(conversationOf(peer), uri, mimeFromUri(name), 0, 0, details);
}

/** Sends a video or voice note that can be played, unlike those of `sendVoiceNote`. */
export function sendRecording(
  peer: string,
  bytes: Uint8Array,
  { mime, w, h, ...details }: Omit<AlbumItem, 'uri'> & { kind: 'video' | 'voice' },
): Promise<MediaSendResult> {
  const uri = `${fileSystem.cacheFolder}${hashOf(bytes)}.${mime.split('/')[1]}`;
  fileSystem.write(uri, bytes);
  return chats.sendMediaMessage(conversationOf(peer), uri, mime, w, h, details);
}

export const sendVoiceNote = (peer: string, size: number): Promise<MediaSendResult> =>
  chats.sendMediaMessage(conversationOf(peer), makeFile('note.m4a', size), 'audio/m4a', 0, 0, {
    ...{ kind: 'voice', durationMs: 1500 },
  });

/** Resolves when the upload of the newest message has reached `progress`, from 0 to 1. */
export const uploaded = (peer: string, progress: number): Promise<void> =>
  new Promise((resolve) => {
    const look = () => {
      if ((talk(peer).at(-1)?.progress ?? 0) < progress) return;
      end();
      resolve();
    };
    const end = chats.subscribeConversations(look);
    look();
  });

export const resend = (peer: string, id: string): void =>
  chats.resend(conversationOf(peer), rowId(id));

/** Downloads the files of a message. Returns the digest of each. */
export async function fetchMedia(peer: string, id: string): Promise<string[]> {
  const frame = parseMedia(talk(peer).find((message) => message.id === id)?.text ?? '');
  if (!frame) throw new Error(`${id} has no media`);
  const digests: string[] = [];
  for (const item of mediaFrameItems(frame)) {
    digests.push(digestOf((await fetchItem(item, frame.mediaType)) ?? ''));
  }
  return digests;
}

function fetchItem(item: MediaItem, mediaType: MediaFrame['mediaType']): Promise<string | null> {
  const { ref, mime } = item;
  if (mediaType === 'file') return receiveFile(self(), item);
  if (!ref) return resolveVideoUri(item);
  return mediaType === 'voice'
    ? prepareVoicePlaybackUri(self(), ref, mime, () => true)
    : resolveImageUri(ref);
}

/**
 * Returns the names of the copies of media that the app made for sending and hasn't deleted yet.
 */
export function copiesToSend(): string[] {
  const filesIn = (folder: string): string[] =>
    fileSystem.list(folder).flatMap((name) => {
      const uri = `${folder}${encodeURIComponent(name)}`;
      return fileSystem.info(uri)?.isDirectory ? filesIn(`${uri}/`) : [name];
    });
  const folders = ['pending-media/', 'pending-video/'].map(
    (name) => fileSystem.documentFolder + name,
  );
  return folders.filter((folder) => fileSystem.info(folder)).flatMap(filesIn);
}

const self = (): Did => currentIdentity() ?? NOBODY;

const hashOf = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

const digestOf = (uri: string): string => hashOf(fileSystem.read(uri));
