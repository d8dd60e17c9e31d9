import { createSnapshot } from '@/lib/snapshot';
import { createGlide } from './glide';
import type { InvertedListHandle } from './inverted-list';
import { createRowPlaces, type Rows } from './row-places';

/** Drawn above and below the page, so that scrolling meets no gaps. */
const MARGIN = 600;
/** In pages, as on phones. */
const END_THRESHOLD = 0.4;
/** What a press changes is drawn by then, also on a busy phone. */
const PRESS_MS = 1000;

interface Listeners {
  onScroll(offset: number): void;
  /** With the rows of which at least half is seen. */
  onViewable(first: number, end: number): void;
  onEndReached(): void;
}

/**
 * The scrolling page of a list of which only some rows are drawn. React says which these are; their
 * places and the scrolling are set here, before the browser draws. Distances count from the lower end.
 */
export function createListPage() {
  const places = createRowPlaces();
  /** Watchers of a snapshot are drawn at once, so no frame shows a gap. */
  const wanted = createSnapshot<Rows>({ first: 0, end: 16 });
  let box: HTMLElement | null = null;
  let listeners: Listeners | undefined;
  let items: readonly { id: string }[] = [];
  let drawn: Rows = { first: 0, end: 0 };
  let space = 0;
  let viewable = '';
  let hasReachedEnd = false;
  let update = 0;
  let pressedAt = -PRESS_MS;
  /** Another page lies above. Then browsers lay out nothing here, and say that it is at its end. */
  let isCovered = false;
  /** What React has drawn meanwhile. */
  let unsettled: (() => void) | undefined;
  /** Where to go once the page is seen: the way back to it may take browsers a while. */
  let awaited: (() => void) | undefined;
  const observed = new Set<Element>();

  const offset = (): number => -(box?.scrollTop ?? 0);
  const height = (): number => box?.clientHeight ?? 0;
  const content = () => box?.firstElementChild as HTMLElement;
  const rows = () => content().firstElementChild as HTMLElement;

  /** The rows from the lower end; the document has them the other way round. */
  const elements = () =>
    Array.from(rows().children, (element, index) => ({
      element,
      index: drawn.first + rows().children.length - 1 - index,
    }));

  function drawAround(): void {
    const low = offset() - space;
    const next = places.between(low - MARGIN, low + height() + MARGIN);
    const { first, end } = wanted.get();
    if (next.first !== first || next.end !== end) wanted.set(next);
  }

  /** Puts everything into its place. `moved`: how far what is read has moved up, which no glide heeds. */
  function place(moved: number): void {
    const before = offset();
    content().style.height = `${places.total() + space}px`;
    rows().style.bottom = `${places.edgeOf(drawn.first) + space}px`;
    const target = glide.place() ?? before + moved;
    if (target !== before) scrollTo(target);
  }

  function scrollTo(target: number): void {
    if (box) box.scrollTop = -target;
  }

  function tell(): void {
    const low = offset() - space;
    const { first, end } = places.mostlyBetween(low, low + height());
    const seen = `${items[first]?.id} ${items[end - 1]?.id} ${end - first}`;
    if (seen !== viewable) listeners?.onViewable(first, end);
    viewable = seen;

    const isNear = places.total() - low - height() < END_THRESHOLD * height();
    if (isNear && !hasReachedEnd) listeners?.onEndReached();
    hasReachedEnd = isNear;
  }

  /** Rows that others than React made higher or lower, such as a picture that has arrived. */
  const resizes = new ResizeObserver((entries) => {
    isCovered = height() === 0;
    if (isCovered) return;
    unsettled?.();
    awaited?.();
    awaited = undefined;
    const sizes = new Map(entries.map(({ target }) => [target, heightOf(target)]));
    const changed = elements().flatMap(({ element, index }) => {
      const to = sizes.get(element);
      const from = places.edgeOf(index + 1) - places.edgeOf(index);
      return to === undefined || Math.abs(to - from) < 0.01 ? [] : { index, height: to, from };
    });
    if (changed.length > 0) {
      const moved = changed.reduce((sum, row) => sum + shiftOf(row), 0);
      places.measure(changed);
      place(moved);
    }
    // Rows drawn right now would be measured too late for this frame, which browsers report.
    cancelAnimationFrame(update);
    update = requestAnimationFrame(onMove);
  });

  /** What is seen grows downwards and shrinks upwards, so that people can read on where they were. */
  function shiftOf(row: { index: number; height: number; from: number }): number {
    const low = offset();
    const change = row.height - row.from;
    // At the end people want to see what comes, unless it is a long text that they unfolded.
    if (low <= 1) {
      const isUnfolded = row.height > height() - space && performance.now() - pressedAt < PRESS_MS;
      return isUnfolded ? Math.max(0, change) : 0;
    }
    const [from, to] = [places.edgeOf(row.index) + space, places.edgeOf(row.index + 1) + space];
    if (to <= low) return change;
    return from < low + height() ? Math.max(0, change) : 0;
  }

  function onMove(): void {
    if (height() === 0) return;
    drawAround();
    tell();
  }

  function onClick({ timeStamp }: Event): void {
    pressedAt = timeStamp;
  }

  function onScroll(): void {
    listeners?.onScroll(offset());
    onMove();
  }

  const glide = createGlide({
    ...{ height, offset },
    end: () => places.total() + space - height(),
    scrollTo(target) {
      scrollTo(target);
      // At once: the goal may be a row that wasn't measured yet.
      onMove();
    },
  });

  const handle: InvertedListHandle = {
    scrollToOffset({ offset, animated }) {
      if (animated) glide.start(() => offset);
      else scrollTo(offset);
    },

    scrollToIndex(index) {
      if (height() > 0) glideTo(index);
      else awaited = () => glideTo(index);
    },
  };

  function glideTo(index: number): void {
    const id = items[index]?.id;
    glide.start(() => {
      // New messages may come on the way, and this one get another id.
      const row = items.findIndex((item) => item.id === id);
      const now = row < 0 ? index : row;
      const [from, to] = [places.edgeOf(now), places.edgeOf(now + 1)];
      // In the middle of what isn't covered; of a longer row the beginning.
      const open = height() - space;
      return to - from < open ? (from + to - open) / 2 : to - open;
    });
  }

  return {
    handle,
    wanted,

    /** Gives the function that ends it. */
    watch(element: HTMLElement): () => void {
      box = element;
      const stopping = ['wheel', 'touchstart', 'pointerdown', 'keydown'] as const;
      element.addEventListener('scroll', onScroll, { passive: true });
      element.addEventListener('click', onClick);
      for (const event of stopping) element.addEventListener(event, glide.stop, { passive: true });
      resizes.observe(element);
      return () => {
        glide.stop();
        cancelAnimationFrame(update);
        element.removeEventListener('scroll', onScroll);
        element.removeEventListener('click', onClick);
        for (const event of stopping) element.removeEventListener(event, glide.stop);
        resizes.disconnect();
      };
    },

    listen(next: Listeners): void {
      listeners = next;
    },

    /** What to draw of the next rows. New ones must not push out one that is to be kept. */
    rowsOf(next: readonly { id: string }[], { first, end }: Rows, isStill: boolean): Rows {
      const isKept = isStill || isCovered;
      const added = isKept ? next.findIndex(({ id }) => id === items[0]?.id) : 0;
      return { first, end: end + Math.max(0, added) };
    },

    /** After React has drawn these rows. */
    settle(...drawing: Parameters<typeof settle>): void {
      if (height() === 0) {
        unsettled = () => settle(...drawing);
        return;
      }
      settle(...drawing);
      onMove();
    },
  };

  function settle(
    next: readonly { id: string }[],
    rows: Rows,
    bottomSpace: number,
    isStill: boolean,
  ): void {
    unsettled = undefined;
    const low = offset();
    const read = placeOf(next, places.rowAt(low + height() / 2 - space));
    if (next.length !== items.length) hasReachedEnd = false;
    if (next !== items) places.setRows(next.map(({ id }) => id));
    [items, drawn, space] = [next, rows, bottomSpace];

    measureNew();
    place(low <= 1 && !isStill ? 0 : places.edgeOf(read.index) - read.edge);
  }

  /** The row among the next ones, or else the one above it, with the edge that it has until now. */
  function placeOf(next: readonly { id: string }[], row: number): { index: number; edge: number } {
    for (let index = row; next !== items && index < items.length; index += 1) {
      const found = next.findIndex(({ id }) => id === items[index]?.id);
      if (found >= 0) return { index: found, edge: places.edgeOf(index) };
    }
    return { index: row, edge: places.edgeOf(row) };
  }

  function measureNew(): void {
    const news = elements().filter(({ element }) => !observed.has(element));
    for (const element of observed) {
      if (element.isConnected) continue;
      observed.delete(element);
      resizes.unobserve(element);
    }
    for (const { element } of news) {
      observed.add(element);
      resizes.observe(element);
    }
    if (news.length === 0) return;
    places.measure(news.map(({ element, index }) => ({ index, height: heightOf(element) })));
  }
}

const heightOf = (element: Element): number => element.getBoundingClientRect().height;
