import { createSnapshot } from '@/lib/snapshot';
import { createGlide } from './glide';
import type { InvertedListHandle } from './inverted-list';
import { createRowPlaces, type Rows } from './row-places';

/** Pixels above and below the visible part that are also drawn, so that scrolling shows no gaps. */
const MARGIN = 600;
/**
 * When fewer page heights than this are left to scroll, the list asks for more rows. Phones use the
 * same value.
 */
const END_THRESHOLD = 0.4;
/**
 * If a row that is taller than the screen changes its height within this time after a press, it
 * counts as unfolded by the user. Slow phones need up to a second.
 */
const PRESS_MS = 1000;

interface Listeners {
  onScroll(offset: number): void;
  /**
   * Called whenever the set of rows that are at least half visible changes. `end` is the index
   * after the last of them.
   */
  onViewable(first: number, end: number): void;
  onEndReached(): void;
}

/**
 * Controls a scrolling list that draws only some of its rows. React renders the wanted rows. Their
 * places and the scroll offset are set here, before the browser draws. Offsets are distances from
 * the lower end.
 */
export function createListPage() {
  const places = createRowPlaces();
  /**
   * The rows that React should render. It renders them at once when this changes, so no frame shows
   * a gap.
   */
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
  /**
   * Whether another page covers this one. Browsers then report no heights and offsets here, and the
   * list would seem to be scrolled to its lower end.
   */
  let isCovered = false;
  /** Places the rows that React has rendered while another page covered this one. */
  let unsettled: (() => void) | undefined;
  /**
   * Set if `scrollToIndex` is called while another page covers this one. Scrolls to the row as soon
   * as the list is visible again.
   */
  let awaited: (() => void) | undefined;
  const observed = new Set<Element>();

  const offset = (): number => -(box?.scrollTop ?? 0);
  const height = (): number => box?.clientHeight ?? 0;
  /** The row in the middle of the page, which is taken for the one that is being read. */
  const middleRow = (): number => places.rowAt(offset() + height() / 2 - space);
  const content = () => box?.firstElementChild as HTMLElement;
  const rows = () => content().firstElementChild as HTMLElement;

  /** The rendered rows, in the order of the document. Their indexes count from the lower end. */
  const elements = () =>
    Array.from(rows().children, (element, index) => ({
      element,
      index: drawn.first + rows().children.length - 1 - index,
    }));

  function drawAround(): void {
    const low = offset() - space;
    const next = places.between(low - MARGIN, low + height() + MARGIN);
    const isNext = ({ first, end }: Rows) => first === next.first && end === next.end;
    // When new items come, `rowsOf` starts from the wanted rows. So these are set even if the right
    // rows are drawn already, or the items after the next ones would remove rows that are being read.
    if (!isNext(drawn) || !isNext(wanted.get())) wanted.set(next);
  }

  /**
   * Moves the rows to their current positions, and scrolls towards the upper end of the list by
   * `moved`. An animated scroll has its own target and ignores `moved`.
   */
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

  /**
   * Notices when a rendered row changes its height, for example because a picture has loaded, and
   * when another page covers the list or closes again.
   */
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
    // Rows that this `ResizeObserver` renders at once would be measured too late for this frame,
    // and browsers report that as an error. So they wait for the next frame.
    cancelAnimationFrame(update);
    update = requestAnimationFrame(onMove);
  });

  /**
   * How far to scroll after a row has changed its height, so that people can go on reading. A
   * visible row that grows keeps its upper edge in place, and one that shrinks its lower edge.
   */
  function shiftOf(row: { index: number; height: number; from: number }): number {
    const low = offset();
    const change = row.height - row.from;
    // At the lower end the list follows new content, except if the user has unfolded a long text.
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
      // Renders the rows at the new offset now and not with the next scroll event, because the list
      // may be gliding to a row that hasn't been measured yet.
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
      // The row is searched for by its id, because new messages may shift it while the list glides.
      const row = items.findIndex((item) => item.id === id);
      const now = row < 0 ? index : row;
      const [from, to] = [places.edgeOf(now), places.edgeOf(now + 1)];
      // Centres the row to which the list glides, in the part that the text field below doesn't
      // cover. A row that is too long begins at the top.
      const open = height() - space;
      return to - from < open ? (from + to - open) / 2 : to - open;
    });
  }

  return {
    handle,
    wanted,

    /**
     * Follows how the list's element scrolls and changes its size. Returns the function that stops
     * this.
     */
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

    /**
     * The rows to render for a new list of items. The rows that the user is reading must stay among
     * them, or they would lose their state. When new items push these rows up, the range moves with
     * them, except at the lower end, where the list shows the new items. While a row's picture
     * fills the screen (`isStill`) or another page covers the list, the range grows instead, so
     * that all rendered rows stay.
     */
    rowsOf(next: readonly { id: string }[], { first, end }: Rows, isStill: boolean): Rows {
      if (isStill || isCovered) {
        const added = next.findIndex(({ id }) => id === items[0]?.id);
        return { first, end: end + Math.max(0, added) };
      }
      if (next === items || offset() <= 1) return { first, end };
      const row = middleRow();
      const moved = placeOf(next, row).index - row;
      return { first: Math.max(0, first + moved), end: end + moved };
    },

    /** Measures and places the rows. Call this after React has rendered them. */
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
    const read = placeOf(next, middleRow());
    if (next.length !== items.length) hasReachedEnd = false;
    if (next !== items) places.setRows(next.map(({ id }) => id));
    [items, drawn, space] = [next, rows, bottomSpace];

    measureNew();
    place(low <= 1 && !isStill ? 0 : places.edgeOf(read.index) - read.edge);
  }

  /**
   * Finds the place in the new list of the row that the user is reading. If that row is gone, the
   * next one above it is used. `edge` is the row's position in the old list, so that the list can
   * scroll by the difference.
   */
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
