import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { ChatMessage } from '@/services/chat/chat-records';
import { frameContactCard, frameInviteCard } from '@/services/chat/codecs/cards';
import { frameMedia, type MediaFrame } from '@/services/chat/codecs/media-frame';
import { frameMention } from '@/services/chat/codecs/mentions';
import { frameReply } from '@/services/chat/codecs/reply';
import { rowId } from '@/services/chat/messages/chat-fixture';
import {
  isUserMessagePreview,
  messagePreview,
  messagePreviewIcon,
  shownDigest,
} from './message-preview';

const media = (mediaType: MediaFrame['mediaType'], rest: Partial<MediaFrame> = {}) => {
  const ref = { ck: 'k', nonce: 'n', sha256: 'ab', size: 1 };
  return { text: frameMedia({ ref, mime: 'x/y', w: 1, h: 1, mediaType, ...rest }) };
};
const HOST = canonicalDid('a'.repeat(32));
const meeting = { hostDid: HOST, durationSec: 65, participants: 3, mediaType: 'video' as const };
const call = { result: 'answered' as const, mediaType: 'audio' as const, durationMs: 65_000 };
const reply = frameReply('yes', { id: rowId('1'), sender: HOST, digest: 'really?' });

test.each<[Partial<ChatMessage>, text: string, icon: string | null, isWritten: boolean]>([
  [{ text: 'hello' }, 'hello', null, true],
  [{ text: reply }, 'yes', null, true],
  [{ text: frameMention('@Ben hi', [{ did: HOST, start: 0, end: 4 }]) }, '@Ben hi', null, true],
  [media('image'), '图片', 'image', true],
  [media('image', { caption: 'The sea' }), 'The sea', 'image', true],
  [media('voice', { durationMs: 2500 }), '语音 3″', 'voice', true],
  [media('voice', { durationMs: 400 }), '语音 0″', 'voice', true],
  [media('voice', { durationMs: 0 }), '语音', 'voice', true],
  [media('file'), '文件', 'file', true],
  [media('file', { name: 'a.txt' }), 'a.txt', 'file', true],
  [media('file', { name: '\u202Efdp.exe' }), 'fdp.exe', 'file', true],
  [{ text: frameContactCard({ did: HOST }) }, '[名片]', null, false],
  [
    { text: frameInviteCard({ gid: 'a'.repeat(32), ver: 1, name: 'Fans', count: 2 }) },
    '[群聊邀请]',
    null,
    false,
  ],
  [{ text: '\0\0dcard:{"d":"ann"}' }, '无法显示此内容', null, false],
  [{ ...media('image'), undecryptable: true }, '无法解密', null, false],
  [{ text: 'joined', system: true }, 'joined', null, false],
  [{ call }, '语音通话 · 通话时长 01:05', null, false],
  [{ meeting: { ...meeting, kind: 'started' } }, 'aaa…aaa 发起了群会议', null, false],
  [
    { meeting: { ...meeting, kind: 'ended' } },
    ...(['群会议已结束 · aaa…aaa 发起 · 时长 01:05 · 3 人参与', null, false] as const),
  ],
])('%o', (changes, text, icon, isWritten) => {
  const message = { id: rowId('1'), fromMe: false, text: '', ts: 1, ...changes };
  expect(messagePreview(message)).toBe(text);
  expect(messagePreviewIcon(message)).toBe(icon);
  expect(isUserMessagePreview(message)).toBe(isWritten);
});

test.each([
  ['图片', '<图片>'],
  ['语音 3″', '<语音> 3″'],
  ['[名片]', '<[名片]>'],
  ['图片集', '图片集'],
  ['图片 of the sea', '图片 of the sea'],
])('a reply to %j shows %j', (digest, shown) => {
  expect(shownDigest(digest, (label) => `<${label}>`)).toBe(shown);
});
