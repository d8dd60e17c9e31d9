import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { Contact } from '@/services/contacts/contact-types';
import { ContactPickerView } from './contact-picker';

const people = vi.hoisted(() => {
  const did = (digit: string) => `did:zq:${digit.repeat(32)}`;
  return [
    { did: did('1'), remark: ' Dentist ', nickname: 'Ann', username: 'dent1' },
    { did: did('2'), username: 'grace' },
    { did: did('a') },
    { did: did('4'), nickname: '王小明' },
  ];
});

vi.mock('@/state/contacts', async (original) => ({
  ...(await original<object>()),
  useContacts: () => people,
}));

async function show() {
  const onPick = vi.fn<(contact: Contact) => void>();
  const screen = await render(
    <View style={{ height: 800 }}>
      <ContactPickerView onPick={onPick} />
    </View>,
  );
  const names = () =>
    screen
      .getByRole('button')
      .elements()
      .map((row) => row.textContent);
  return { onPick, screen, names, search: screen.getByRole('textbox') };
}

test('lists everybody by the initial and hands over whom one picks', async () => {
  const { onPick, screen, names } = await show();
  expect(names()).toEqual(['@grace222…222', 'aaa…aaa', 'Dentist@dent1', '王小明444…444']);
  await screen.getByText('Dentist').click();
  expect(onPick.mock.calls).toEqual([[people[0]]]);
});

test.each([
  ['DENT1', ['Dentist@dent1']],
  ['tist', ['Dentist@dent1']],
  ['@gra', ['@grace222…222']],
  ['aaaa', ['aaa…aaa']],
  ['did:zq', []],
])('the search for %s', async (query, found) => {
  const { screen, names, search } = await show();
  await search.fill(query);
  await expect.poll(() => names().filter((name) => name)).toEqual(found);
  expect(screen.getByText('无结果').elements()).toHaveLength(found.length ? 0 : 1);
});
