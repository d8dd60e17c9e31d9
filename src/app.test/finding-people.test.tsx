import { createRef } from 'react';
import { beforeAll, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import NewChatScreen from '@/app/add';
import CardScreen from '@/app/card';
import ContactInfoScreen from '@/app/contact/[id]';
import ContactAddScreen from '@/app/contact-add';
import ContactConfirmScreen from '@/app/contact-confirm';
import ContactScanScreen from '@/app/contact-scan';
import { contactCardLink, scannedDid } from '@/lib/contacts/contact-card-link';
import type { Did } from '@/lib/did';
import { readQrCode } from '@/platform/media/browser-qr';
import { saveToMediaLibrary } from '@/platform/media/media-library';
import { fileSystem } from '@/platform/storage/file-system';
import { QrCode, type QrCodeHandle } from '@/platform/views/qr-code';
import { loadChats } from '@/services/chat/chat-dao';
import { listContacts } from '@/services/contacts/contact-dao';
import { contactExists } from '@/services/contacts/contact-exists';
import { saveDeviceSession } from '@/services/e2ee/device-session';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { checkGroupMember } from '@/services/groups/requests/group-requests';
import {
  addConversation,
  addGroupConversation,
  getConversations,
  hydrateAuth,
} from '@/state/chats';
import { addContact, blockPeer, getContacts, loadContactsForDid } from '@/state/contacts';
import { upsertMyGroup } from '@/state/groups';
import { identityContext, SIGNED_OUT } from '@/state/identity-context';
import { feedCamera } from '../../test/feed-camera';
import { newDid } from './new-did';
import { openRoute, openRoutes } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/lib/contacts/contact-card-link', { spy: true });
vi.mock('@/platform/media/media-library', { spy: true });
vi.mock('@/services/chat/chat-dao', { spy: true });
vi.mock('@/services/contacts/contact-dao', { spy: true });
vi.mock('@/services/groups/requests/group-requests', { spy: true });
vi.mock('@/services/contacts/contact-exists', () => ({ contactExists: vi.fn() }));

const [ME, FRIEND, BLOCKED, STRANGER] = ['a', 'b', 'c', 'd'].map((digit) => newDid(digit)) as [
  Did,
  Did,
  Did,
  Did,
];

beforeAll(async () => {
  await signIn(ME);
  addContact(FRIEND);
  blockPeer(BLOCKED);
});

const address = () => location.pathname + location.search;
const chat = () => `/chat/${addConversation(FRIEND)}`;
const confirm = (from: string) =>
  `/contact-confirm?${new URLSearchParams({ did: STRANGER, from })}`;

test.each([
  { who: 'oneself', did: ME, text: '不能添加自己' },
  { who: 'somebody blocked', did: BLOCKED, text: '已屏蔽,需先在资料页解除' },
  { who: 'a contact', did: FRIEND, goal: chat },
  {
    who: 'a stranger, in capitals',
    did: STRANGER.toUpperCase().slice(7),
    goal: () => confirm('add'),
  },
])('adding $who', async ({ did, text, goal }) => {
  const screen = await openRoute(ContactAddScreen, '/contact-add');
  await screen.getByRole('textbox').fill(did);
  // The test looks for the toast already during the click, because the toast may be gone by the
  // time the click is reported as done.
  await Promise.all([
    text && expect.element(screen.getByText(text)).toBeVisible(),
    screen.getByRole('button', { name: did.slice(-32).toLowerCase() }).click(),
  ]);
  if (!text) await expect.poll(address).toBe(goal?.());
});

test('Enter after the nickname adds the contact', async () => {
  const did = newDid('e');
  const screen = await openRoute(ContactConfirmScreen, `/contact-confirm?did=${did}&from=add`);
  await screen.getByRole('textbox').fill('Eve');
  await userEvent.keyboard('{Enter}');
  await expect.poll(address).toBe(`/contact/${addConversation(did)}`);
  expect(getContacts().find((contact) => contact.did === did)?.remark).toBe('Eve');
});

test('a chat begins only with a DID that is registered, and somebody else', async () => {
  const screen = await openRoute(NewChatScreen, '/add');
  await screen.getByRole('textbox').fill(STRANGER);
  const start = screen.getByRole('button', { name: '发起聊天' });

  vi.mocked(contactExists).mockRejectedValueOnce(new Error('offline'));
  await start.click();
  await expect.element(screen.getByText('校验失败，请检查网络后重试')).toBeVisible();
  vi.mocked(contactExists).mockResolvedValueOnce(false);
  await start.click();
  await expect.element(screen.getByText('该 DID 未注册，无法发起聊天')).toBeVisible();
  vi.mocked(contactExists).mockResolvedValue(true);
  await screen.getByRole('textbox').fill(ME);
  await start.click();
  await expect.element(screen.getByText('不能与自己聊天')).toBeVisible();
  await screen.getByRole('textbox').fill(STRANGER);
  await start.click();
  await expect.poll(address).toBe(`/chat/${addConversation(STRANGER)}`);
});

test('the scanner knows a contact, offers to add a stranger, and tries again after nonsense', async () => {
  await show('nonsense');
  const screen = await openRoute(ContactScanScreen, '/contact-scan');
  await expect.element(page.getByText('二维码无效')).toBeVisible();

  await show(contactCardLink(STRANGER));
  // The simulated camera shows the previous QR code until its next frame, so the test waits for the
  // new code.
  const camera = screen.container.querySelector('video') as HTMLVideoElement;
  await expect.poll(() => readQrCode(camera)).toBe(contactCardLink(STRANGER));
  await page.getByRole('button', { name: '重试' }).click();
  await screen.getByRole('button', { name: '添加联系人' }).click();
  await expect.poll(address).toBe(confirm('scan'));

  await show(contactCardLink(FRIEND));
  await openRoute(ContactScanScreen, '/contact-scan');
  await expect.poll(address).toBe(`/contact/${addConversation(FRIEND)}`);
});

test('the scanner leads members to their group', async () => {
  const groupId = 'e'.repeat(32);
  const id = addGroupConversation(groupId, 'Climbers');
  upsertMyGroup({ groupId, role: 'owner', joinedAt: 1 });
  vi.mocked(checkGroupMember).mockResolvedValue({ isMember: true, status: 'active' });
  await show(`kelbo://group/${groupId}#1`);
  await openRoute(ContactScanScreen, '/contact-scan');
  await expect.poll(address).toBe(`/group/${id}`);
});

test('the scanner adds nobody to their own contacts', async () => {
  await show(contactCardLink(ME));
  await openRoute(ContactScanScreen, '/contact-scan');
  await expect.element(page.getByText('不能添加自己')).toBeVisible();
  await page.getByRole('button', { name: '返回' }).last().click();
});

test('the scanner knows a contact whose card comes before the contacts are loaded', async () => {
  const contacts = [...getContacts()];
  vi.mocked(scannedDid).mockClear();
  vi.mocked(listContacts).mockImplementationOnce(async () => {
    await vi.waitFor(() => expect(scannedDid).toHaveBeenCalled());
    return contacts;
  });
  loadContactsForDid(ME);
  await show(contactCardLink(FRIEND));
  await openRoute(ContactScanScreen, '/contact-scan');
  await expect.poll(address).toBe(`/contact/${addConversation(FRIEND)}`);
});

test('the scanner leads to the stored chat when the card comes before the chats are loaded', async () => {
  const id = addConversation(FRIEND);
  const stored = [...getConversations()];
  vi.mocked(loadChats).mockImplementationOnce(async () => {
    await vi.waitFor(() => expect(page.getByText('发消息').query()).not.toBeNull());
    return stored;
  });
  await saveDeviceSession(aDeviceSession(ME));
  identityContext.assignAuth(SIGNED_OUT);
  await hydrateAuth();
  await show(contactCardLink(FRIEND));
  await openRoutes(
    { './contact-scan.tsx': ContactScanScreen, './contact/[id].tsx': ContactInfoScreen },
    '/contact-scan',
  );
  await expect.poll(address).toBe(`/contact/${id}`);
  await expect.element(page.getByText('发消息')).toBeVisible();
});

test('the saved picture of the own card can be read on a dark screen', async () => {
  const saved = vi.mocked(saveToMediaLibrary).mockResolvedValue();
  const screen = await openRoute(CardScreen, '/card');
  await screen.getByRole('button', { name: '分享名片' }).click();
  await page.getByText('保存二维码').click();
  await expect.poll(() => saved.mock.lastCall).toBeDefined();
  const [uri = ''] = saved.mock.lastCall ?? [];
  const picture = await createImageBitmap(new Blob([fileSystem.read(uri).slice()]));
  const paper = new OffscreenCanvas(picture.width + 200, picture.height + 200);
  const pen = paper.getContext('2d');
  pen?.fillRect(0, 0, paper.width, paper.height);
  pen?.drawImage(picture, 100, 100);
  expect(await readQrCode(await paper.convertToBlob())).toBe(contactCardLink(ME));
});

test('in a low window one scrolls the own card to its button', async () => {
  await page.viewport(402, 400);
  const screen = await openRoute(CardScreen, '/card');
  const share = screen.getByRole('button', { name: '分享名片' });
  await expect.element(share).not.toBeInViewport();
  await userEvent.wheel(screen.getByText(/^[0-9a-f]{32}$/), { delta: { y: 400 } });
  await expect.element(share).toBeInViewport({ ratio: 1 });
});

/** Shows a QR code to the simulated camera. */
async function show(text: string): Promise<void> {
  const code = createRef<QrCodeHandle>();
  const { unmount } = await render(<QrCode ref={code} text={text} size={200} />);
  feedCamera(`data:image/png;base64,${await code.current?.toPng()}`);
  await unmount();
}
