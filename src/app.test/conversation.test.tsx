// The app waits only 15 s for this encoder, and a busy machine takes longer to serve it to a test.
import '@mediabunny/aac-encoder';
import { router, Stack } from 'expo-router';
import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import ConversationScreen from '@/app/chat/[id]';
import { appCore } from '@/core/app-core';
import { messageStateOf } from '@/core/create-app-core';
import { createDeferred } from '@/lib/deferred';
import { canonicalDid, type Did } from '@/lib/did';
import { loadOnDeviceTranslator } from '@/platform/on-device-translation';
import { parseContactCard } from '@/services/chat/codecs/cards';
import { frameMedia } from '@/services/chat/codecs/media-frame';
import { frameReply, parseReply } from '@/services/chat/codecs/reply';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { saveCachedImage } from '@/services/media/image-cache';
import { prepareVoicePlaybackUri } from '@/services/media/voice-playback';
import { patchTranslatePrefs } from '@/services/translation/translate-preferences';
import {
  addConversation,
  appendIncomingMessage,
  appendSyncedSent,
  conversationSessionId,
  getConversations,
} from '@/state/chats';
import { addContact, blockPeer, updateContactIdentity } from '@/state/contacts';
import { getPref } from '@/state/conv-prefs';
import { takeForwardBuffer } from '@/state/forward-buffer';
import { spokenTexts } from '../../test/spoken-texts';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/platform/on-device-translation', { spy: true });
vi.mock('@/services/media/voice-playback', { spy: true });

const ANN = newDid();
const [OWN, PEERS] = ['a'.repeat(32), 'b'.repeat(32)];
/** A stack keeps covered screens mounted, as the app does. */
const Layout = () => <Stack screenOptions={{ headerShown: false }} />;
const Profile = () => null;
let people = 0;

beforeAll(() => signIn(ANN));

/**
 * Opens a conversation with a question from the other person, and the user's reply to an older
 * question that isn't on this phone.
 */
async function setUp(bottom = 0) {
  people += 1;
  const peer = canonicalDid(String(people).padStart(32, '0'));
  const id = addConversation(peer, 'Ben');
  const at = (seq: number, dev: string) => ({ seq, ts: seq, order: { l: seq, c: 0, dev, seq } });
  const question = rowId(`${PEERS}:${people}`);
  appendIncomingMessage(peer, { id: question, text: 'Shall we?', ...at(1, PEERS) });
  const quote = { id: rowId(`${PEERS}:0`), sender: 'Ben', digest: 'A question' };
  const reply = frameReply('Yes', quote);
  appendSyncedSent(peer, { id: rowId(`${OWN}:${people}`), text: reply, ...at(2, OWN) });

  const Screen = () => (
    <SafeAreaInsetsContext value={{ top: 0, right: 0, bottom, left: 0 }}>
      <ConversationScreen />
    </SafeAreaInsetsContext>
  );
  const pages = { './_layout.tsx': Layout, './chat/[id].tsx': Screen, './profile.tsx': Profile };
  const open = () => openRoutes(pages, `/chat/${id}`);
  const screen = await open();
  const button = (name: string | RegExp) => screen.getByRole('button', { name });
  return {
    ...{ id, peer, screen, open, button },
    field: screen.getByTestId('chat-message-input'),
    send: screen.getByTestId('chat-input-send'),
    texts: () =>
      getConversations()
        .find((entry) => entry.id === id)
        ?.messages.map((m) => m.text),
    /** Opens a message's menu and chooses an action. */
    async choose(message: string, action: string) {
      await screen
        .getByText(new RegExp(`^${message}`))
        .last()
        .click({ button: 'right' });
      await button(action).click();
    },
  };
}

test('a reply and an edit reach the conversation with their frames', async () => {
  const { choose, field, send, texts, screen } = await setUp();
  await choose('Shall we', '回复');
  await field.fill('  Tomorrow ');
  await send.click();
  await expect.poll(() => texts()?.length).toBe(3);
  const sent = parseReply(texts()?.[2] ?? '');
  expect(sent).toMatchObject({ text: 'Tomorrow', quote: { digest: 'Shall we?' } });

  await choose('Yes', '编辑');
  await expect.element(field).toHaveValue('Yes');
  await field.fill('No');
  await send.click();
  await expect.element(screen.getByText(/^No/).last()).toBeVisible();
  expect(parseReply(texts()?.[1] ?? '')).toMatchObject({ text: 'No', quote: { sender: 'Ben' } });
  await expect.element(field).toHaveValue('');
});

test('a text that could not be translated goes out after a tap, once it can be', async () => {
  await patchTranslatePrefs({ sendOn: true, sendLang: 'de', service: 'offline' });
  onTestFinished(async () => void (await patchTranslatePrefs({ sendOn: false })));
  const { field, send, screen, texts } = await setUp();
  await field.fill('Good morning, my friend');
  await send.click();
  const failed = screen.getByText('翻译失败');
  await expect.element(failed).toBeVisible();

  vi.mocked(loadOnDeviceTranslator).mockResolvedValue({
    downloadedLanguages: async () => ['en', 'de'],
    translate: async () => 'Guten Morgen',
    downloadLanguage: async () => {},
  });
  await failed.click();
  await expect.poll(() => texts()?.slice(2)).toEqual(['Guten Morgen']);
});

test.each(['on the screen', 'below another page'])(
  'a message that is sent while it is being answered %s is quoted by the id that others know',
  async (place) => {
    const { id, choose, field, send, texts } = await setUp();
    await field.fill('Wait');
    await send.click();
    await choose('Wait', '回复');
    await field.fill('Done');
    if (place === 'below another page') await openProfile();
    const sentId = rowId(`${OWN}:900`);
    messageStateOf(appCore).replace(id, (entry) => ({
      ...entry,
      messages: entry.messages.map((message) =>
        message.text === 'Wait' ? { ...message, id: sentId, begunAs: message.id } : message,
      ),
    }));
    if (location.pathname === '/profile') router.back();
    await send.click();
    await expect.poll(() => parseReply(texts()?.[3] ?? '')?.quote.id).toBe(sentId);
  },
);

test('screen readers are told the newest of what others write in the open chat', async () => {
  const { peer, field, send } = await setUp();
  await field.fill('Hello?');
  const write = (to: Did, text: string, ts: number) => {
    const order = { l: ts, c: 0, dev: PEERS, seq: ts };
    appendIncomingMessage(to, { id: rowId(`${PEERS}:${people}${ts}`), text, ts, order });
  };
  write(peer, 'Wait', 3);
  write(peer, 'At noon', 4);
  write(newDid(), 'Elsewhere', 5);
  await send.click();
  await expect.poll(spokenTexts).toEqual(['Ben: At noon']);
});

test('a private remark stays here: others read the name that everybody knows', async () => {
  const { peer, choose, button, field, send, texts, screen } = await setUp();
  addContact(peer, 'My dentist');
  updateContactIdentity(peer, { nickname: 'Benjamin' });
  await choose('Shall we', '回复');
  await expect.element(screen.getByText('回复 My dentist')).toBeVisible();
  await field.fill('Gladly');
  await send.click();
  await button('附件').click();
  await screen.getByRole('tab', { name: '联系人' }).click();
  await screen.getByText('My dentist').last().click();
  await button('发送').last().click();

  await expect.poll(() => texts()?.length).toBe(4);
  const [reply = '', card = ''] = texts()?.slice(2) ?? [];
  expect(parseReply(reply)?.quote.sender).toBe('Benjamin');
  expect(parseContactCard(card)).toEqual({ did: peer, name: 'Benjamin' });
});

test('what was not sent is there again', async () => {
  const { id, field, screen, open, choose } = await setUp();
  await choose('Shall we', '回复');
  await field.fill('Perhaps');
  await screen.unmount();
  const { draft } = getPref(conversationSessionId(id) ?? '');
  expect(draft).toMatchObject({ text: 'Perhaps', replyToMessageId: `${PEERS}:${people}` });

  const again = await open();
  await expect.element(again.getByTestId('chat-message-input')).toHaveValue('Perhaps');
  await expect.element(again.getByText('回复 Ben')).toBeVisible();
});

test('a chat that was opened again above itself shows what was written or sent there', async () => {
  const { id, field, send, screen, choose } = await setUp();
  await field.fill('Could you');
  await openAbove(id);
  await expect.element(field.last()).toHaveValue('Could you');
  await field.last().fill('Could you call?');
  await send.last().click();
  await closeAbove();
  await expect.element(field).toHaveValue('');

  await choose('Shall we', '回复');
  await openAbove(id);
  await field.last().fill('Half');
  await closeAbove();
  await expect.element(field).toHaveValue('Half');
  await expect.element(screen.getByText('回复 Ben')).toBeVisible();
  await screen.unmount();
  expect(getPref(conversationSessionId(id) ?? '').draft?.text).toBe('Half');
});

test('after an edit, what was being written is there again, and nothing else is a draft', async () => {
  const { id, choose, field, send, screen, texts } = await setUp();
  await field.fill('Half a thought');
  await choose('Yes', '编辑');
  await expect.element(field).toHaveValue('Yes');
  await field.fill('Sure');
  await send.dblClick();
  await expect.element(field).toHaveValue('Half a thought');
  expect(texts()).toHaveLength(2);

  await choose('Sure', '编辑');
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toHaveValue('Half a thought');
  await field.fill('');

  await choose('Sure', '编辑');
  await expect.element(field).toHaveValue('Sure');
  await screen.unmount();
  expect(getPref(conversationSessionId(id) ?? '').draft).toBeUndefined();
});

test('whoever deletes a message while editing it goes on with what was being written', async () => {
  const { button, choose, field, screen } = await setUp();
  await field.fill('Half a thought');
  await choose('Yes', '编辑');
  await expect.element(field).toHaveValue('Yes');
  // The first match is the message. The composer below it also shows the text.
  await screen.getByText(/^Yes/).first().click({ button: 'right' });
  await button('删除').click();
  await expect.element(field).toHaveValue('Half a thought');
});

test('nothing is recorded below another page, and Escape only ends what was begun', async () => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(
    async () => new AudioContext().createMediaStreamDestination().stream,
  );
  const { button, choose, field } = await setUp();
  await button(/^语音$/).click();
  await expect.element(button('暂停录音')).toBeVisible();
  await openProfile();
  router.back();
  await expect.element(button('继续录音')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toBeVisible();

  await choose('Yes', '选择');
  await expect.element(field).not.toBeInTheDocument();
  await expect.element(button('取消')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toHaveFocus();
});

test('until the microphone is there, nothing looks like a recording', async () => {
  const { button, screen } = await setUp();
  const timer = screen.getByRole('timer');
  const plugged = createDeferred<void>();
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    // The app first requests the microphone only to check that it may be used. The second request,
    // for the recording, comes once the timer is visible, and waits until the test plugs the
    // microphone in.
    if (timer.query()) await plugged.promise;
    return new AudioContext().createMediaStreamDestination().stream;
  });
  await button(/^语音$/).click();
  await expect.element(timer).toHaveTextContent('0:00');
  await expect.element(button('继续录音')).toHaveAttribute('aria-busy', 'true');
  await expect.element(button('试听录音')).not.toBeInTheDocument();
  plugged.resolve();
  await expect.element(button('暂停录音')).toBeVisible();
  await button('删除录音').click();
});

test('at a desk one types on between two emoji, and after them', async () => {
  const { button, field } = await setUp();
  await field.fill('Hi');
  await button('表情').click();
  await expect.element(button('😃')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toHaveFocus();

  await button('表情').click();
  await button('😃').click();
  await expect.element(field).toHaveValue('Hi😃');
  await userEvent.keyboard(' you');
  await button('😃').click();
  await expect.element(field).toHaveValue('Hi😃 you😃');
});

test('whoever presses twice to send goes on typing', async () => {
  const { button, field, send, texts } = await setUp();
  await field.fill('Hi');
  await send.dblClick();
  await userEvent.keyboard('there you are');
  await expect.element(field).toHaveValue('there you are');
  await expect.element(button('删除录音')).not.toBeInTheDocument();
  expect(texts()).toHaveLength(3);
});

test('whoever was at the end sees after a picture what came meanwhile', async () => {
  const { peer, screen, button } = await setUp();
  const write = (text: string, seq: number) => {
    const order = { l: seq, c: 0, dev: PEERS, seq };
    appendIncomingMessage(peer, { id: rowId(`${PEERS}:${people}${seq}`), text, ts: seq, order });
  };
  const canvas = new OffscreenCanvas(40, 30);
  canvas.getContext('2d');
  const bytes = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  const ref = { ck: 'ck', nonce: 'nonce', sha256: 'c'.repeat(64), size: bytes.length };
  await saveCachedImage(ANN, ref, bytes);
  write(frameMedia({ mediaType: 'image', mime: 'image/png', ref, w: 40, h: 30 }), 3);

  await button('图片').click();
  const viewer = screen.getByRole('dialog', { name: '图片' });
  await expect.element(viewer).toBeVisible();
  for (let seq = 4; seq < 16; seq += 1) write(`Line ${seq}`, seq);
  await viewer.getByRole('button', { name: '返回' }).click();
  await expect.element(screen.getByText(/^Line 15/).last()).toBeInViewport();
});

test('a text that is too long stays in the field', async () => {
  const { field, send, button, texts } = await setUp();
  const text = 'a'.repeat(20_001);
  await field.fill(text);
  await send.click();
  await button('返回编辑').click();
  await expect.element(field).toHaveValue(text);
  await expect.element(field).toHaveFocus();
  expect(texts()).toHaveLength(2);
});

test('selected messages are forwarded in their order, without the people whom they quote', async () => {
  const { choose, button, screen } = await setUp();
  const quote = button(/A question/);
  await expect.element(quote).toBeVisible();
  await choose('Yes', '选择');
  await screen.getByRole('checkbox', { name: 'Shall we' }).click();
  // While messages are being selected, the quote is still visible, but it can't be pressed and
  // isn't found as a button.
  await expect.element(quote).not.toBeInTheDocument();
  await button('转发').click();
  expect(takeForwardBuffer().map(({ text }) => text)).toEqual(['Shall we?', 'Yes']);
  await expect.poll(() => location.pathname).toBe('/group-invite-forward');
});

test('a blocked peer can be unblocked, and only then written to', async () => {
  const { peer, button, field } = await setUp();
  await blockPeer(peer);
  await button('解除屏蔽').click();
  await expect.element(field).toBeVisible();
});

test('above a home bar, too, the newest message stands right above the composer', async () => {
  const { screen, field, button } = await setUp(34);
  const newest = screen.getByText(/^Yes/).last();
  const edgeOf = (element: typeof field) => element.element().getBoundingClientRect();
  const gap = () => Math.round(edgeOf(field).top - edgeOf(newest).bottom);
  // 33 is the sum of the gaps inside the bubble, below it and inside the composer.
  await expect.poll(gap).toBe(33);
  await button('表情').click();
  await expect.poll(() => edgeOf(field).bottom).toBeLessThan(innerHeight - 257);
  await expect.poll(gap).toBe(33);
});

async function openProfile(): Promise<void> {
  router.push('/profile');
  await expect.poll(() => location.pathname).toBe('/profile');
}

async function openAbove(id: string): Promise<void> {
  await openProfile();
  router.push({ pathname: '/chat/[id]', params: { id } });
  await expect.poll(() => location.pathname).toBe(`/chat/${id}`);
}

async function closeAbove(): Promise<void> {
  router.back();
  await expect.poll(() => location.pathname).toBe('/profile');
  router.back();
  await expect.poll(() => location.pathname).not.toBe('/profile');
}

test('the messages stand in their place as soon as they are seen', async () => {
  const gaps: number[] = [];
  let frame = requestAnimationFrame(function note() {
    const newest = page.getByText(/^Yes/).elements().at(-1);
    const composer = page.getByTestId('chat-message-input').elements().at(-1);
    if (newest && composer) {
      const { bottom } = newest.getBoundingClientRect();
      gaps.push(Math.round(composer.getBoundingClientRect().top - bottom));
    }
    frame = requestAnimationFrame(note);
  });
  onTestFinished(() => cancelAnimationFrame(frame));

  await setUp();
  // The gap is measured in several frames: the browser reports the composer's height only after the
  // first, and a message in the wrong place would move then.
  await expect.poll(() => gaps.length).toBeGreaterThan(5);
  expect(new Set(gaps).size, gaps.join(' ')).toBe(1);
});

test('a voice note that could not be loaded is asked for again by a tap beside its button', async () => {
  const find = vi.mocked(prepareVoicePlaybackUri).mockRejectedValue(new Error('offline'));
  const { peer, screen, button } = await setUp();
  const ref = { ck: 'ck', nonce: 'nonce', sha256: 'e'.repeat(64), size: 9 };
  const note = frameMedia({ mediaType: 'voice', mime: 'audio/webm', ref, durationMs: 3000 });
  const order = { l: 3, c: 0, dev: PEERS, seq: 3 };
  appendIncomingMessage(peer, { id: rowId(`${PEERS}:${people}3`), text: note, ts: 3, order });
  await screen.getByText('0:03').click();
  expect(find).not.toHaveBeenCalled();
  await button('播放').click();
  await screen.getByText('加载失败 · 重试').click();
  await expect.poll(() => find.mock.calls.length).toBe(2);
});
