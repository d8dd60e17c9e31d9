import { useState } from 'react';
import { Platform, Pressable } from 'react-native';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { drag } from '../../../test/touch';
import { AppText } from './app-text';
import { SwipeRow } from './swipe-row';

async function setUp(initial: { open: boolean; settleDistance?: number }) {
  const events: unknown[] = [];
  const note = (event: string) => () => void events.push(event);

  function Row() {
    const [open, setOpen] = useState(initial.open);
    return (
      <SwipeRow
        actions={['置顶', '删除'].map((label) => ({
          key: label,
          label,
          color: 'red',
          onPress: note(label),
        }))}
        lockVerticalScroll
        onGrab={note('grab')}
        onHorizontalSwipeChange={(swiping) => events.push({ swiping })}
        onOpenChange={(next) => {
          events.push({ open: next });
          setOpen(next);
        }}
        open={open}
        settleDistance={initial.settleDistance}
      >
        <Pressable onPress={note('pressed')} style={{ height: 80 }}>
          <AppText>林晚秋</AppText>
        </Pressable>
      </SwipeRow>
    );
  }

  const screen = await render(<Row />);
  const name = screen.getByText('林晚秋').element();
  const mouse = (type: string, clientX: number) => {
    const buttons = type === 'mouseup' ? 0 : 1;
    name.dispatchEvent(new MouseEvent(type, { bubbles: true, buttons, clientX, clientY: 40 }));
  };
  return {
    events,
    mouse,
    screen,
    left: () => Math.round(name.getBoundingClientRect().left),
    async swipe(dx: number, pause = 0) {
      mouse('mousedown', 0);
      mouse('mousemove', dx);
      await new Promise((resolve) => setTimeout(resolve, pause));
      mouse('mousemove', dx);
      mouse('mouseup', dx);
    },
  };
}

test('a swipe opens the row, and an action closes it before it runs', async () => {
  const { events, left, screen, swipe } = await setUp({ open: false, settleDistance: 24 });
  await swipe(-60);
  await expect.poll(left).toBe(-152);
  expect(events).toEqual(['grab', { swiping: true }, { open: true }, { swiping: false }]);

  events.length = 0;
  await screen.getByRole('button', { name: '置顶' }).click();
  expect(events).toEqual([{ open: false }, '置顶']);
  await expect.poll(left).toBe(0);
});

test('a finger opens the row again after it was closed without one', async () => {
  const { left, screen } = await setUp({ open: false, settleDistance: 24 });
  for (const _ of ['first', 'again']) {
    await drag(screen.getByText('林晚秋'), -160);
    await expect.poll(left).toBe(-152);
    await screen.getByRole('button', { name: '置顶' }).click();
    await expect.poll(left).toBe(0);
  }
});

test.each([
  { open: true, dx: 23, settleDistance: 24, after: true },
  { open: true, dx: 24, settleDistance: 24, after: false },
  { open: false, dx: -76, after: false },
  { open: false, dx: -77, after: true },
])('open $open, a swipe of $dx leaves it open: $after', async ({ dx, after, ...row }) => {
  const { events, left, swipe } = await setUp(row);
  await expect.poll(left).toBe(row.open ? -152 : 0);
  // Slow enough not to count as a flick.
  await swipe(dx, 200);
  expect(events).toContainEqual({ open: after });
  await expect.poll(left).toBe(after ? -152 : 0);
});

test('the content follows the finger without a jump', async () => {
  const { left, mouse } = await setUp({ open: false });
  mouse('mousedown', 0);
  for (const [dx, place] of [
    [-13, 0],
    [-15, -3],
    [-39, -39],
    [-80, -80],
  ] as const) {
    mouse('mousemove', dx);
    await expect.poll(left).toBe(place);
  }
});

test('the keyboard uncovers the actions while it is there', async () => {
  const { events, left } = await setUp({ open: false });
  await userEvent.tab();
  await userEvent.tab();
  await expect.poll(left).toBe(-152);
  await userEvent.tab();
  expect(events).toEqual([{ open: true }]);
  await userEvent.tab();
  await expect.poll(left).toBe(0);
});

test("phones' screen readers find the actions only once they are seen", async () => {
  const os = vi.spyOn(Platform, 'OS', 'get').mockReturnValue('ios' as never);
  const { screen, swipe } = await setUp({ open: false });
  const remove = screen.getByRole('button', { name: '删除' });
  expect(remove.elements()).toEqual([]);
  await swipe(-100);
  await expect.element(remove).toBeVisible();
  os.mockRestore();
});
