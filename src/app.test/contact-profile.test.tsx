import { beforeAll, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import ContactScreen from '@/app/contact/[id]';
import type { Did } from '@/lib/did';
import { savePeerCard } from '@/services/contacts/peer-card-table';
import { recallPeerCards } from '@/services/contacts/peer-profiles';
import { addConversation } from '@/state/chats';
import { addContact, getContact, setContactRemark } from '@/state/contacts';
import { openAccountDb } from '@/state/db/account-db';
import { newDid } from './new-did';
import { openRoute } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/state/contacts', async (original) => {
  const contacts = await original<typeof import('@/state/contacts')>();
  return { ...contacts, setContactRemark: vi.fn(contacts.setContactRemark) };
});

const [ME, ANN, BEN, DAN] = ['a', 'b', 'c', 'd'].map((digit) => newDid(digit)) as [
  Did,
  Did,
  Did,
  Did,
];

beforeAll(() => signIn(ME));

async function open(did: Did) {
  const id = addConversation(did);
  const screen = await openRoute(ContactScreen, `/contact/${id}?id=${id}`);
  return {
    screen,
    button: (name: string | RegExp) => screen.getByRole('button', { name, exact: true }),
  };
}

test('a contact is blocked after a question, and back at once', async () => {
  addContact(ANN, 'Annie');
  const { button } = await open(ANN);
  await button('更多').click();
  await button('屏蔽此用户').click();
  await button('屏蔽 Annie').click();
  await button('解除屏蔽').click();
  await expect.element(button('编辑')).toBeVisible();
  expect(getContact(ANN)).toMatchObject({ state: 'single', remark: 'Annie' });
});

test('a stranger keeps their name when they are blocked', async () => {
  await savePeerCard(await openAccountDb(ME), DAN, { nickname: 'Dan' });
  await recallPeerCards(ME);
  const { button } = await open(DAN);
  await button('屏蔽此用户').click();
  await button(/^屏蔽 /).click();
  expect(getContact(DAN)).toMatchObject({ state: 'blocked', nickname: 'Dan' });
});

test('a remark that the store did not take stays in the editor', async () => {
  addContact(ANN, 'Annie');
  const { screen, button } = await open(ANN);
  await button('编辑').click();
  await screen.getByRole('textbox', { name: '备注名' }).fill('Anna');
  // The test looks for the toast already during the click, because the toast may be gone by the
  // time the click is reported as done.
  await Promise.all([
    expect.element(screen.getByText('操作失败，请重试')).toBeVisible(),
    button('完成').click(),
  ]);
  await expect.element(screen.getByRole('textbox', { name: '备注名' })).toHaveValue('Anna');
  expect(getContact(ANN)?.remark).toBe('Annie');
});

test('a remark that is too long is shortened first, and not saved before the user has seen it', async () => {
  addContact(ANN, 'Annie');
  vi.mocked(setContactRemark).mockClear();
  const { screen, button } = await open(ANN);
  await button('编辑').click();
  const field = screen.getByRole('textbox', { name: '备注名' });
  await field.fill('安'.repeat(14));
  await button('完成').click();
  await expect.element(field).toHaveValue('安'.repeat(12));
  expect(setContactRemark).not.toHaveBeenCalled();
});

test('the large picture that has scrolled away takes no focus, and its name isn’t read', async () => {
  addContact(ANN, 'Annie');
  const { screen, button } = await open(ANN);
  const name = screen.getByRole('heading', { name: 'Annie' });
  await expect.element(name).toBeVisible();
  await userEvent.wheel(name, { delta: { y: 80 } });
  await expect.element(name).not.toBeInTheDocument();
  await userEvent.tab();
  await expect.element(button('返回')).toHaveFocus();
});

test('a stranger can be added', async () => {
  const { button } = await open(BEN);
  expect(button('编辑').query()).toBeNull();
  await button('添加为联系人').click();
  await expect
    .poll(() => decodeURIComponent(location.pathname + location.search))
    .toBe(`/contact-confirm?did=${BEN}`);
});
