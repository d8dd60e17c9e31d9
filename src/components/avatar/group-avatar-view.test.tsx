import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { GroupAvatarView } from './group-avatar-view';

const plate = { backgroundColor: 'rgb(226, 242, 244)', borderRadius: '12px' };

test.each([
  { name: 'the last colour', uri: null },
  { name: 'a plate for a picture that this app lacks', uri: 'builtin:mood-99' },
])('shows $name', async ({ uri }) => {
  const { container } = await render(<GroupAvatarView size={48} uri={uri} colorIndex={-1} />);
  expect(container.firstElementChild).toHaveStyle(plate);
});

test('a private group has a badge inside its square', async () => {
  const uri = 'builtin:mood-01';
  const { container } = await render(
    <GroupAvatarView size={48} uri={uri} colorIndex={0} isPrivacy />,
  );
  expect(container.firstElementChild).toHaveStyle({ height: '48px', width: '48px' });
  const badge = container.querySelector('svg')?.getBoundingClientRect();
  const square = container.firstElementChild?.getBoundingClientRect();
  expect(badge?.width).toBe(20);
  expect(badge?.right).toBe(square?.right);
  expect(container.querySelector('img')).toBeVisible();
});
