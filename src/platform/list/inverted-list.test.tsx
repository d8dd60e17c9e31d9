import { type RefObject, useState } from 'react';
import { View } from 'react-native';
import { expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { createGlide } from './glide';
import { InvertedList, type InvertedListHandle } from './inverted-list';

interface Row {
  id: string;
  height: number;
}

/** Rows from `newest` down to `oldest`. Their heights differ, as those of messages do. */
const rows = (newest: number, oldest: number): Row[] =>
  Array.from({ length: newest - oldest + 1 }, (_, index) => {
    const number = newest - index;
    return { id: `${number}`, height: 40 + (Math.abs(number * 37) % 100) };
  });

const PlainRow = ({ id, height }: Row) => <View testID={`row-${id}`} style={{ height }} />;

async function setUp(first: Row[], DrawnRow = PlainRow) {
  let show = (_rows: Row[]) => {};
  let keepStill = () => {};
  const list: RefObject<InvertedListHandle | null> = { current: null };
  const onEndReached = vi.fn();
  const onViewableItems = vi.fn<(items: Row[]) => void>();

  function Screen() {
    const [items, setItems] = useState(first);
    show = setItems;
    const [isStill, setStill] = useState(false);
    keepStill = () => setStill(true);
    return (
      <View style={{ height: 600, width: 300 }}>
        <InvertedList
          ref={list}
          label="rows"
          items={items}
          renderItem={(row) => <DrawnRow {...row} />}
          bottomSpace={50}
          topSpace={10}
          isStill={isStill}
          onScroll={() => {}}
          {...{ onEndReached, onViewableItems }}
        />
      </View>
    );
  }

  const { container } = await render(<Screen />);
  const scroller = container.querySelector('section') as HTMLElement;
  const page = scroller.getBoundingClientRect();
  const rowOf = (id: number) => scroller.querySelector(`[data-testid=row-${id}]`);
  /** How far the row's upper edge is below the list's. `undefined` if the row isn't drawn. */
  const placeOf = (id: number) => {
    const top = rowOf(id)?.getBoundingClientRect().top;
    return top && Math.round(top - page.top);
  };
  const scrollTo = async (offset: number) => {
    scroller.scrollTop = -offset;
    await expect.poll(() => Math.round(Math.abs(scroller.scrollTop))).toBe(offset);
  };
  return {
    ...{ list, scroller, placeOf, rowOf, scrollTo, onEndReached, onViewableItems },
    show: (next: Row[]) => show(next),
    keepStill: () => keepStill(),
    seenIds: () => onViewableItems.mock.lastCall?.[0].map(({ id }) => Number(id)),
  };
}

const nextFrame = () => new Promise(requestAnimationFrame);

const bottomOf = (id: number, place = 0) => place + (rows(id, id)[0]?.height ?? 0);

test('draws a few of many rows, beginning with the newest at the lower end', async () => {
  const { placeOf, scroller, seenIds } = await setUp(rows(10_000, 1));
  expect(bottomOf(10_000, placeOf(10_000))).toBe(550);
  expect(scroller.querySelectorAll('[data-testid]').length).toBeLessThan(40);
  expect(seenIds()?.[0]).toBe(10_000);
});

test('shows who comes by the keyboard that they can scroll', async () => {
  const { scroller } = await setUp(rows(100, 1));
  await userEvent.keyboard('{Tab}');
  await expect.element(scroller).toHaveFocus();
  expect(getComputedStyle(scroller).outlineStyle).not.toBe('none');
});

test('what is read stays where it is, whatever comes before and after it', async () => {
  const { show, placeOf, scrollTo, seenIds } = await setUp(rows(100, 1));
  await scrollTo(1500);
  await expect.poll(() => seenIds()?.[0]).toBeLessThan(90);
  const read = seenIds()?.[2] as number;
  const place = placeOf(read);

  show(rows(100, -30));
  await expect.poll(() => placeOf(read)).toBe(place);
  show(rows(103, -30));
  await expect.poll(() => placeOf(read)).toBe(place);
  show(rows(103, -30).map((row) => (row.id === '102' ? { ...row, height: 333 } : row)));
  await expect.poll(() => placeOf(read)).toBe(place);
  show(rows(99, -30));
  await expect.poll(() => placeOf(read)).toBe(place);
});

test.each([100, 1500])(
  'many new rows at once leave what is read %i pixels up as it is',
  async (up) => {
    const { show, placeOf, rowOf, scrollTo, seenIds } = await setUp(rows(100, 1));
    await scrollTo(up);
    await expect.poll(() => seenIds()?.[0]).toBeLessThan(100);
    const read = seenIds()?.[2] as number;
    const [place, row] = [placeOf(read), rowOf(read)];
    show(rows(150, 1));
    await nextFrame();
    await nextFrame();
    expect(placeOf(read)).toBe(place);
    // If the row were drawn anew, its picture would flicker and its voice note would stop.
    expect(rowOf(read)).toBe(row);
    await scrollTo(0);
    await expect.poll(() => bottomOf(150, placeOf(150))).toBe(550);
  },
);

test('who is at the end sees what comes, but keeps the beginning of an unfolded text', async () => {
  const { show, placeOf, scroller } = await setUp(rows(20, 1));
  show(rows(21, 1));
  await expect.poll(() => bottomOf(21, placeOf(21))).toBe(550);

  const showHigh = (height: number) =>
    show(rows(21, 1).map((row) => (row.id === '21' ? { ...row, height } : row)));
  // Rows also grow without a press, for example when a text gets a translation or a reaction.
  for (const height of [700, 720]) {
    showHigh(height);
    await expect.poll(() => placeOf(21)).toBe(550 - height);
  }
  // Browsers report a new height at the end of a frame, which may come late.
  await nextFrame();
  await nextFrame();
  // The clock stands still so that the row grows within a second after the press, even on a busy
  // machine. The list then takes the row for unfolded by the user.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now());
  onTestFinished(() => clock.mockRestore());
  scroller.click();
  showHigh(5000);
  // Whether the newest row has its new height. Its place can't tell, because that is the same
  // before and after.
  const isHigh = () => scroller.scrollHeight > 5000;
  await expect.poll(() => [isHigh(), placeOf(21)]).toEqual([true, 550 - 720]);
});

test('who is at the end stays with an old row that is to be kept', async () => {
  const { show, placeOf, rowOf, keepStill } = await setUp(rows(20, 1));
  const [place, row] = [placeOf(20), rowOf(20)];
  keepStill();
  show(rows(60, 1));
  await expect.poll(() => placeOf(21)).toBeDefined();
  expect(placeOf(20)).toBe(place);
  // If the row were drawn anew, it would lose its state, such as an unfolded text.
  expect(rowOf(20)).toBe(row);
});

test('a row that is to be kept stays, however often others come', async () => {
  const { show, rowOf, keepStill } = await setUp(rows(4, 1));
  const row = rowOf(4);
  keepStill();
  for (const newest of [10, 16]) {
    show(rows(newest, 1));
    await nextFrame();
    await nextFrame();
  }
  expect(rowOf(4)).toBe(row);
});

test.each([
  { where: 'in the middle', offset: 1500, isStill: false },
  { where: 'in the middle, with something open', offset: 1500, isStill: true },
  { where: 'at the end, with something open', offset: 0, isStill: true },
])('what is read $where is still there after another page lay above', async (read) => {
  const { list, show, keepStill, placeOf, rowOf, scrollTo, scroller, seenIds } = await setUp(
    rows(99, 1),
  );
  await scrollTo(read.offset);
  await expect.poll(() => (seenIds()?.[0] ?? 0) < 90).toBe(read.offset > 0);
  const id = seenIds()?.[2] as number;
  const [place, row] = [placeOf(id), rowOf(id)];
  if (read.isStill) keepStill();

  const page = scroller.parentElement as HTMLElement;
  page.style.display = 'none';
  await nextFrame();
  await nextFrame();
  for (const newest of [140, 180]) {
    show(rows(newest, 1));
    // The chat scrolls like this when the user sends a message, even from a page that covers the
    // chat, such as the one for forwarding.
    list.current?.scrollToOffset({ offset: 0, animated: true });
    await nextFrame();
    await nextFrame();
  }
  page.style.display = '';
  await expect.poll(() => seenIds()).toContain(id);
  await expect.poll(() => placeOf(id)).toBe(place);
  expect(rowOf(id)).toBe(row);
});

test('goes to a row that was never drawn, whatever comes meanwhile, and back', async () => {
  const { list, show, placeOf, scroller } = await setUp(rows(5000, 1));
  list.current?.scrollToIndex(4000);
  show(rows(5020, 1));
  const middleOf = (id: number) => (placeOf(id) ?? 0) + (rows(id, id)[0]?.height ?? 0) / 2;
  await expect.poll(() => Math.abs(middleOf(1000) - 275)).toBeLessThan(3);
  list.current?.scrollToOffset({ offset: 0, animated: true });
  await expect.poll(() => Math.round(scroller.scrollTop)).toBe(0);
  expect(bottomOf(5020, placeOf(5020))).toBe(550);
});

test('goes to a row as soon as the page above has gone', async () => {
  const { list, placeOf, scroller } = await setUp(rows(99, 1));
  const page = scroller.parentElement as HTMLElement;
  page.style.display = 'none';
  list.current?.scrollToIndex(49);
  await nextFrame();
  await nextFrame();
  page.style.display = '';
  await expect.poll(() => placeOf(50)).toBe(275 - bottomOf(50) / 2);
});

test('goes down to a row among long texts, which fold a frame after they were drawn', async () => {
  const realFrame = requestAnimationFrame;
  vi.useFakeTimers({ toFake: ['performance', 'requestAnimationFrame', 'cancelAnimationFrame'] });
  onTestFinished(() => void vi.useRealTimers());
  const fold = (text: HTMLElement | null) =>
    requestAnimationFrame(() => text?.style.setProperty('height', '400px'));
  const LongText = ({ id }: Row) => (
    <div data-testid={`row-${id}`} ref={(text) => void fold(text)} style={{ height: 1600 }} />
  );
  const { list, placeOf } = await setUp(rows(300, 1), LongText);
  for (const id of [100, 200]) {
    list.current?.scrollToIndex(300 - id);
    while (vi.getTimerCount() > 0) {
      vi.advanceTimersToNextFrame();
      // Waits for two frames, because the browser reports the rows' new heights at the end of the
      // first.
      await new Promise(realFrame);
      await new Promise(realFrame);
    }
  }
  expect(placeOf(200)).toBe(75);
});

test('comes to rest although the goal moves with what is drawn on the way', () => {
  vi.useFakeTimers({ toFake: ['performance', 'requestAnimationFrame', 'cancelAnimationFrame'] });
  onTestFinished(() => void vi.useRealTimers());
  let place = 0;
  const glide = createGlide({
    height: () => 600,
    offset: () => place,
    end: () => 5000,
    scrollTo(offset) {
      place = offset;
    },
  });
  glide.start(() => (place > 100 ? 0 : 200));
  vi.advanceTimersByTime(10_000);
  expect(vi.getTimerCount()).toBe(0);
});

test('asks for older rows at the upper end, and again once they are there', async () => {
  const { show, scroller, onEndReached } = await setUp(rows(30, 1));
  expect(onEndReached).not.toHaveBeenCalled();
  scroller.scrollTop = -scroller.scrollHeight;
  await expect.poll(() => onEndReached.mock.calls.length).toBe(1);
  show(rows(30, -30));
  await expect.poll(() => scroller.scrollHeight).toBeGreaterThan(4000);
  expect(onEndReached).toHaveBeenCalledTimes(1);
  scroller.scrollTop = -scroller.scrollHeight;
  await expect.poll(() => onEndReached.mock.calls.length).toBe(2);
});
