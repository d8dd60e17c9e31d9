import { expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { CodedError } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';
import { fileSystem } from '@/platform/storage/file-system';
import type { ChatMessage, SendConfirmation } from '@/services/chat/chat-records';
import { frameAlbum, frameMedia, parseMedia } from '@/services/chat/codecs/media-frame';
import {
  chat,
  holding,
  message,
  OWN_DEVICE,
  OWNER,
  PEER,
  rowId,
} from '@/services/chat/messages/chat-fixture';
import {
  createOutgoingMessages,
  type MessageSender,
} from '@/services/chat/messages/outgoing-messages';
import { saveCachedImage } from '@/services/media/image-cache';
import type { mediaSender } from '@/services/media/media-sender';
import type { AccountDb } from '@/state/db/create-account-db';
import { createMediaOutgoing } from './media-outgoing';
import { createMediaSendTasks } from './media-send-tasks';

vi.mock('@/platform/storage/picked-files', () => ({
  forgetPickedFiles() {},
  isPicked: (uri: string) => uri.endsWith('.picked'),
}));

const warn = vi.spyOn(console, 'warn').mockReturnValue();

const MIB = 1024 * 1024;
const ref = { ck: 'a', nonce: 'b', sha256: '0'.repeat(64), size: 1 };
const PREVIEW = { ...ref, sha256: 'e'.repeat(64) };
const UPLOADED = frameMedia({ ref, mediaType: 'file', mime: 'text/plain', name: 'notes.txt' });

let files = 0;
function newFile(extension: string, size = 1, folder = fileSystem.cacheFolder): string {
  files += 1;
  const uri = `${folder}${files}.${extension}`;
  // Nothing reads the file's content, so zeros will do.
  fileSystem.write(uri, new Uint8Array(size));
  return uri;
}

/** A phone whose uploads wait until the test says how they end. */
function setUp() {
  const state = holding(chat(), chat({ id: 'c2', did: NOBODY, kind: 'privacy', groupId: 'p' }));
  const uploads = createDeferred<string>();
  let [seq, l] = [0, 0];
  const send = vi.fn<MessageSender>(async (_to, _text, { takeClock, keepOrder } = {}) => {
    seq += 1;
    const clock = await takeClock?.(async () => ({ l: ++l, c: 0 }));
    const order = { l: 0, c: 0, ...clock, dev: OWN_DEVICE, seq };
    await keepOrder?.(order);
    return { seq, deviceHex: OWN_DEVICE, order } satisfies SendConfirmation;
  });
  const outbox = { generation: 0 };
  const saved: ChatMessage[] = [];
  const rows = {
    writeMessage: async () => {},
    deleteMessage: vi.fn(),
    replaceRow: vi.fn(),
  };
  const texts = createOutgoingMessages(state, {
    ...rows,
    nextId: () => ({ id: state.nextLocalId('m'), sequence: state.idSequence }),
    outbox: {
      ...{ enqueue: vi.fn(), done: vi.fn(), fail: vi.fn(), rememberSeq: vi.fn() },
      ...{ isUnderWay: () => true, flush: async () => {} },
    },
    onConfirmed: vi.fn(),
    sender: () => send,
    groupSender: () => send,
    sendExistingMedia: (...args) => media.sendExistingMedia(...args),
    reviveConversation: vi.fn(),
    schedulePreview: vi.fn(),
    revokeIdentity: async () => {},
  });
  const sender = {
    prepareImageFrame: vi.fn<typeof mediaSender.prepareImageFrame>(() => uploads.promise),
    addPreview: vi.fn<typeof mediaSender.addPreview>(async (_, item) => ({
      ...item,
      thumbnail: PREVIEW,
    })),
    prepareVideoFrame: vi.fn<typeof mediaSender.prepareVideoFrame>(() => uploads.promise),
    prepareVoiceFrame: vi.fn<typeof mediaSender.prepareVoiceFrame>(() => uploads.promise),
    prepareFileFrame: vi.fn<typeof mediaSender.prepareFileFrame>(() => uploads.promise),
  };
  const fileTasks = createMediaSendTasks();
  const ports = {
    ...{ fileTasks, texts, outbox },
    outboxHoldInfo: vi.fn(async () => null as { retry: 0; createdAt: 0; sentSeq: number } | null),
    removeOutbox: vi.fn(async () => {}),
    persistable: (): AccountDb | null => ({}) as AccountDb,
    upsertMessage: vi.fn(async (_db: AccountDb, _id: string, written: ChatMessage) => {
      saved.push(written);
    }),
    persistMsg: rows.writeMessage,
    ...{ persistDelMsg: vi.fn(), noteDeleted: vi.fn() },
    removeDeletedCopies: async () => {},
    reviveConvOnSend: vi.fn(),
    retryHandler: () => null,
    loadSender: async () => sender,
  };
  const media = createMediaOutgoing(state, ports);
  const messages = (id = 'c1') =>
    state.conversations.find((entry) => entry.id === id)?.messages ?? [];
  return { state, uploads, send, sender, saved, ports, outbox, messages, ...texts, ...media };
}

const copies = (id = '') => {
  const folder = `${fileSystem.documentFolder}pending-media/${encodeURIComponent(OWNER)}/${id}/`;
  return fileSystem.info(folder) ? fileSystem.list(folder) : [];
};

test('a file is copied, shown, uploaded and sent, in the order in which it was chosen', async () => {
  const { uploads, sender, send, saved, messages, sendMediaMessage, sendMessage } = setUp();
  const meta = { kind: 'file', name: 'notes.txt' } as const;
  const picker = `${fileSystem.cacheFolder}DocumentPicker/`;
  fileSystem.makeFolder(picker);
  const chosen = newFile('txt', 1, picker);
  expect(await sendMediaMessage('c1', chosen, 'text/plain', 0, 0, meta)).toEqual({ ok: true });
  expect(fileSystem.list(picker)).toEqual([]);
  const [{ id, pendingMediaUris } = message('', 0)] = messages();
  expect(copies(id)).toEqual(['0.txt']);
  expect(pendingMediaUris).toEqual([expect.stringMatching(/^pending-media\/.*\/0\.txt$/)]);
  sendMessage('c1', 'a text');
  await vi.waitFor(() => expect(sender.prepareFileFrame).toHaveBeenCalledOnce());
  expect(saved).toMatchObject([{ id, status: 'sending' }]);

  const { onProgress } = sender.prepareFileFrame.mock.lastCall?.[1] ?? {};
  for (const progress of [0.5, 0.501, 0.3, 1]) onProgress?.(progress);
  expect(messages()[0]?.progress).toBe(0.99);
  await vi.waitFor(() => expect(messages()[1]).toMatchObject({ status: 'sent' }));
  uploads.resolve(UPLOADED);
  await vi.waitFor(() => expect(messages()[0]).toMatchObject({ status: 'sent', text: UPLOADED }));
  expect(messages().map(({ text }) => text)).toEqual([UPLOADED, 'a text']);
  expect(send.mock.calls.map(([, text]) => text)).toEqual(['a text', UPLOADED]);
  expect(messages()[0]?.pendingMediaUris).toBeUndefined();
  expect(copies(id)).toEqual([]);
});

test('what is too large, missing or without room is refused before anything is read', async () => {
  const { messages, sendMediaMessage, sendAlbumMessage } = setUp();
  const picture = { uri: newFile('jpg', 25 * MIB), mime: 'image/jpeg' };
  const larger = { ...picture, uri: newFile('jpg', 25 * MIB + 1) };
  const read = vi.spyOn(fileSystem, 'readAsync');
  const copy = vi.spyOn(fileSystem, 'copy');
  const tooLarge = { ok: false, reason: 'too-large', maxBytes: 25 * MIB };
  expect(await sendMediaMessage('c1', larger.uri, larger.mime, 0, 0)).toEqual(tooLarge);
  expect(await sendAlbumMessage('c1', [picture, larger])).toEqual(tooLarge);
  const voice = { kind: 'voice' } as const;
  expect(await sendMediaMessage('c1', larger.uri, '', 0, 0, voice)).toEqual(tooLarge);
  const unavailable = { ok: false, reason: 'unavailable' };
  expect(await sendMediaMessage('c1', `${larger.uri}x`, '', 0, 0)).toEqual(unavailable);
  expect(await sendMediaMessage('gone', picture.uri, '', 0, 0)).toEqual(unavailable);
  vi.spyOn(fileSystem, 'freeSpace').mockReturnValueOnce(MIB);
  const file = { kind: 'file' } as const;
  const noSpace = { ok: false, reason: 'no-space' };
  expect(await sendMediaMessage('c1', picture.uri, '', 0, 0, file)).toEqual(noSpace);
  expect([read, copy].map(({ mock }) => mock.calls)).toEqual([[], []]);
  expect(messages()).toEqual([]);
  expect(await sendMediaMessage('c1', picture.uri, picture.mime, 0, 0)).toEqual({ ok: true });
});

test('an album goes out whole, and its videos are known by their length', async () => {
  const { sender, send, messages, sendAlbumMessage } = setUp();
  const item = { ref, mime: 'image/jpeg' };
  sender.prepareImageFrame.mockResolvedValue(frameMedia({ ...item, mediaType: 'image' }));
  const video = { ref: { ...ref, sha256: 'd' }, mime: 'video/mp4', durationMs: 0 };
  sender.prepareVideoFrame.mockResolvedValue(frameMedia({ ...video, mediaType: 'video' }));
  const picked = [
    { uri: newFile('jpg'), mime: 'image/jpeg', w: 30, h: 20 },
    { uri: newFile('mp4'), mime: 'video/mp4' },
  ];
  await sendAlbumMessage('c2', picked, 'the lake');
  await vi.waitFor(() => expect(messages('c2')[0]).toMatchObject({ status: 'sent' }));
  const album = frameAlbum('image', [item, video], 'the lake');
  expect(send).toHaveBeenCalledExactlyOnceWith('p', album, expect.anything());
  expect(sender.prepareVideoFrame.mock.lastCall?.[0]).toMatchObject({ durationMs: 0 });
  // The mocked upload doesn't cache the picture. The message keeps the local copies of both files
  // until both are cached.
  expect(messages('c2')[0]?.pendingMediaUris).toHaveLength(2);
});

test('an album that broke off goes on with what is missing, also after the app has ended', async () => {
  const { sender, send, saved, messages, sendAlbumMessage, resend } = setUp();
  const item = { ref, mime: 'image/jpeg', w: 3 };
  sender.prepareImageFrame.mockResolvedValueOnce(frameMedia({ ...item, mediaType: 'image' }));
  sender.prepareImageFrame.mockRejectedValueOnce(new CodedError('ERR_UPLOAD', 'offline'));
  const uris = [1, 1].map((size) => newFile('jpg', size, fileSystem.documentFolder));
  await sendAlbumMessage(
    'c1',
    uris.map((uri) => ({ uri, mime: 'image/jpeg' })),
    'the lake',
  );
  await vi.waitFor(() => expect(messages()).toMatchObject([{ status: 'failed' }]));
  expect(saved.at(-1)?.text).toBe(messages()[0]?.text);

  const other = { ...item, ref: { ...ref, sha256: 'd' } };
  sender.prepareImageFrame.mockResolvedValueOnce(frameMedia({ ...other, mediaType: 'image' }));
  resend('c1', rowId(messages()[0]?.id ?? ''));
  await vi.waitFor(() => expect(messages()).toMatchObject([{ status: 'sent' }]));
  expect(sender.prepareImageFrame.mock.calls.map(([{ uri }]) => uri)).toEqual([...uris, uris[1]]);
  const completed = { ...item, thumbnail: PREVIEW };
  expect(send.mock.lastCall?.[1]).toBe(frameAlbum('image', [completed, other], 'the lake'));
});

test('a failed upload begins anew from its copy, a failed publication from the upload', async () => {
  const { sender, send, ports, messages, sendMediaMessage, resend } = setUp();
  sender.prepareFileFrame.mockRejectedValueOnce(new CodedError('ERR_UPLOAD', 'offline'));
  await sendMediaMessage('c1', newFile('txt'), 'text/plain', 0, 0, { kind: 'file', name: 'a' });
  const [{ id } = message('', 0)] = messages();
  const failsWith = (error: string) =>
    vi.waitFor(() => expect(messages()).toMatchObject([{ id, status: 'failed', error }]));
  await failsWith('上传失败: offline');

  sender.prepareFileFrame.mockResolvedValue(UPLOADED);
  const taken = Object.assign(new CodedError('ERR_X', 'why'), { sentSeq: 7 });
  send.mockRejectedValueOnce(taken);
  resend('c1', id);
  resend('c1', id);
  await failsWith('ERR_X: why');
  expect(sender.prepareFileFrame).toHaveBeenCalledTimes(2);
  expect(ports.upsertMessage.mock.lastCall?.[2]).toMatchObject({ mediaSendSeq: 7 });

  resend('c1', id);
  await vi.waitFor(() => expect(messages()).toMatchObject([{ status: 'sent' }]));
  expect(sender.prepareFileFrame).toHaveBeenCalledTimes(2);
  expect(send.mock.lastCall?.[2]).toMatchObject({ reuseSeq: 7 });
});

test('a recording moves to where it can be sent from again, and then played', async () => {
  const { uploads, sender, messages, sendMediaMessage, resend } = setUp();
  const text = frameMedia({ ref, mediaType: 'voice', mime: 'audio/mp4' });
  const recordings = `${fileSystem.cacheFolder}Audio/`;
  fileSystem.makeFolder(recordings);
  const recording = newFile('m4a', 1, recordings);
  await sendMediaMessage('c1', recording, 'audio/mp4', 0, 0, { kind: 'voice' });
  expect(fileSystem.list(recordings)).toEqual([]);
  const [{ id } = message('', 0)] = messages();
  uploads.reject(new CodedError('ERR_UPLOAD', 'offline'));
  await vi.waitFor(() => expect(messages()[0]).toMatchObject({ status: 'failed' }));
  expect(copies(id)).toEqual(['0.m4a']);

  sender.prepareVoiceFrame.mockImplementation(async ({ uri }) => {
    expect(fileSystem.info(uri)).not.toBeNull();
    return text;
  });
  resend('c1', id);
  await vi.waitFor(() => expect(messages()[0]).toMatchObject({ status: 'sent', text }));
  expect(copies(id)).toEqual([]);
  expect(fileSystem.read(messages()[0]?.mediaUri ?? '')).toHaveLength(1);
});

test('what the camera made of a picture goes as soon as it is sent, or deleted', async () => {
  const { sender, messages, sendMediaMessage, deleteMessageLocal } = setUp();
  const camera = `${fileSystem.cacheFolder}ImagePicker/`;
  fileSystem.makeFolder(camera);
  const sent = { ...ref, ck: 'a'.repeat(44), sha256: 'f'.repeat(64) };
  sender.prepareImageFrame.mockImplementationOnce(async () => {
    await saveCachedImage(OWNER, sent, new Uint8Array(1));
    return frameMedia({ ref: sent, mediaType: 'image', mime: 'image/jpeg' });
  });
  await sendMediaMessage('c1', newFile('jpg', 1, camera), 'image/jpeg', 0, 0);
  await vi.waitFor(() => expect(messages()).toMatchObject([{ status: 'sent' }]));
  expect(fileSystem.list(camera)).toEqual([]);
  expect(fileSystem.read(messages()[0]?.mediaUri ?? '')).toHaveLength(1);

  sender.prepareImageFrame.mockRejectedValueOnce(new CodedError('ERR_UPLOAD', 'offline'));
  await sendMediaMessage('c1', newFile('jpg', 1, camera), 'image/jpeg', 0, 0);
  await vi.waitFor(() => expect(messages()[1]).toMatchObject({ status: 'failed' }));
  deleteMessageLocal('c1', rowId(messages()[1]?.id ?? ''));
  await vi.waitFor(() => expect(fileSystem.list(camera)).toEqual([]));
});

test('a picture that the browser forgets is copied before it appears, until it is sent', async () => {
  const { sender, messages, sendMediaMessage } = setUp();
  sender.prepareImageFrame.mockResolvedValue(
    frameMedia({ ref, mediaType: 'image', mime: 'image/png' }),
  );
  const picked = newFile('picked', 1, fileSystem.documentFolder);
  await sendMediaMessage('c1', picked, 'image/png', 0, 0);
  const [picture] = messages();
  expect(picture?.pendingMediaUris).toHaveLength(1);
  expect(copies(picture?.id)).toEqual(['0.picked']);
  await vi.waitFor(() => expect(messages()[0]).toMatchObject({ status: 'sent' }));
  expect(copies(picture?.id)).toEqual([]);
});

test('without its files nothing can be uploaded again', async () => {
  const { state, ports, send, messages, resend } = setUp();
  const text = frameAlbum('image', [{ ref: { ...ref, sha256: '' }, mime: 'image/jpeg' }], 'a');
  const failed = { fromMe: true, status: 'failed' } as const;
  const lost = { ...failed, text, mediaUri: newFile('jpg', 25 * MIB + 1) };
  state.replace('c1', (entry) => ({
    ...entry,
    messages: [
      message('without', 1, { ...failed, text }),
      message('large', 2, lost),
      message('gone', 3, { ...lost, mediaUri: 'file:///gone.jpg' }),
      message('old', 4, { ...failed, text: UPLOADED }),
    ],
  }));
  // A former version of the app left the message in the outbox.
  ports.outboxHoldInfo.mockResolvedValue({ retry: 0, createdAt: 0, sentSeq: 12 });
  for (const { id } of messages()) resend('c1', id);
  const errors = () => messages().map(({ error }) => error);
  const unavailable = 'MEDIA_SOURCE_UNAVAILABLE';
  await vi.waitFor(() => {
    expect(errors()).toEqual([unavailable, 'MEDIA_TOO_LARGE', unavailable, undefined]);
  });
  await vi.waitFor(() => expect(send).toHaveBeenCalledOnce());
  expect(send.mock.lastCall?.[2]).toMatchObject({ reuseSeq: 12 });
  expect(ports.removeOutbox).toHaveBeenCalledExactlyOnceWith(expect.anything(), 'old');
});

test('whoever deletes a message stops it, and its copies go once nobody reads them', async () => {
  const { state, uploads, sender, send, messages, ...commands } = setUp();
  await commands.sendMediaMessage('c1', newFile('txt'), 'text/plain', 0, 0, { kind: 'file' });
  const [{ id } = message('', 0)] = messages();
  await vi.waitFor(() => expect(sender.prepareFileFrame).toHaveBeenCalledOnce());
  expect(commands.isMediaInFlight(OWNER, 'c1', id)).toBe(true);
  commands.deleteMessageLocal('c1', id);
  expect(messages()).toEqual([]);
  expect(sender.prepareFileFrame.mock.lastCall?.[1]?.signal?.aborted).toBe(true);
  expect(copies(id)).toHaveLength(1);
  uploads.resolve(UPLOADED);
  await vi.waitFor(() => expect(copies(id)).toEqual([]));
  expect([send.mock.calls, messages()]).toEqual([[], []]);
});

test('nothing goes on for an identity that has left, whose copies stay', async () => {
  const { state, uploads, sender, send, outbox, ports, messages, ...commands } = setUp();
  await commands.sendMediaMessage('c1', newFile('txt'), 'text/plain', 0, 0, { kind: 'file' });
  const [former] = messages();
  await vi.waitFor(() => expect(sender.prepareFileFrame).toHaveBeenCalledOnce());
  outbox.generation += 1;
  ports.fileTasks.stopAllFileSends();
  uploads.reject(new Error('stopped'));
  await vi.waitFor(() =>
    expect(commands.isMediaInFlight(OWNER, 'c1', rowId(former?.id ?? ''))).toBe(false),
  );
  expect(messages()).toEqual([former]);

  // Sending has failed. The user tries again, but signs out while the app checks its copy of the
  // file.
  state.replace('c1', (entry) => ({
    ...entry,
    messages: entry.messages.map((each) => ({ ...each, status: 'failed' })),
  }));
  commands.resend('c1', rowId(former?.id ?? ''));
  outbox.generation += 1;
  await vi.waitFor(() =>
    expect(warn).toHaveBeenLastCalledWith(
      expect.stringContaining('msg='),
      'MEDIA_SOURCE_UNAVAILABLE',
    ),
  );
  expect(copies(former?.id)).toEqual(['0.txt']);
  expect(send).not.toHaveBeenCalled();
});

test('a forwarded frame goes out as it is, and never one that lacks something', async () => {
  const { send, messages, sendMessage } = setUp();
  sendMessage('c1', frameMedia({ ref: { ...ref, sha256: '' }, mediaType: 'image', mime: '' }));
  sendMessage('c1', UPLOADED);
  await vi.waitFor(() => expect(messages()).toMatchObject([{ status: 'sent', text: UPLOADED }]));
  expect(send).toHaveBeenCalledExactlyOnceWith(PEER, UPLOADED, expect.anything());
  expect(parseMedia(messages()[0]?.text ?? '')).toMatchObject({ name: 'notes.txt' });
});

test('a picture that came back before its confirmation keeps the file it was sent from', async () => {
  const { state, sender, messages, sendMediaMessage } = setUp();
  const text = frameMedia({ ref, mediaType: 'image', mime: 'image/jpeg' });
  const copy = message(`${OWN_DEVICE}:1`, 1, { fromMe: true, text });
  state.replace('c1', (entry) => ({ ...entry, messages: [copy] }));
  sender.prepareImageFrame.mockResolvedValue(text);
  const uri = newFile('jpg');
  await sendMediaMessage('c1', uri, 'image/jpeg', 0, 0);
  await vi.waitFor(() => expect(messages()).toMatchObject([{ ...copy, mediaUri: uri }]));
});
