import {
  type CSSProperties,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import type * as Phones from './inverted-list';
import { createListPage } from './list-page';

/**
 * Uses the browser's own scrolling, beginning at the lower end. Only the rows around the visible
 * part are in the document, in reading order.
 */
export const InvertedList: typeof Phones.InvertedList = ({
  ref,
  label,
  items,
  renderItem,
  bottomSpace,
  topSpace,
  isStill,
  onScroll,
  onViewableItems,
  onEndReached,
}) => {
  const scroller = useRef<HTMLElement>(null);
  const [page] = useState(createListPage);
  const wanted = useSyncExternalStore(page.wanted.subscribe, page.wanted.get);
  const drawn = page.rowsOf(items, wanted, isStill);
  const border = CAN_BLUR ? 0 : bottomSpace;

  useImperativeHandle(ref, () => page.handle, [page]);
  useLayoutEffect(() => page.watch(scroller.current as HTMLElement), [page]);
  useLayoutEffect(() => {
    page.listen({
      onScroll,
      onEndReached,
      onViewable: (first, end) => onViewableItems(items.slice(first, end)),
    });
    page.settle(items, drawn, bottomSpace - border, isStill);
  });

  return (
    <section
      ref={scroller}
      aria-label={label}
      // Makes the list focusable, so that keys can scroll it.
      // biome-ignore lint/a11y/noNoninteractiveTabindex: It is a control: it scrolls.
      tabIndex={0}
      style={
        { ...SCROLLER, borderBottomWidth: border, '--covered': `${bottomSpace}px` } as CSSProperties
      }
    >
      <div style={{ ...CONTENT, paddingTop: topSpace }}>
        <div style={ROWS}>
          {items
            .slice(drawn.first, drawn.end)
            .map((item, index) => (
              <div key={item.id} style={ROW}>
                {renderItem(item, drawn.first + index)}
              </div>
            ))
            .reverse()}
        </div>
      </div>
    </section>
  );
};

/**
 * Firefox leaves texts readable under the lowest pixels of the text field, which covers the list's
 * lower end. There the list gets a border as high as the field, and so ends above it.
 */
const CAN_BLUR = !/Firefox/.test(navigator.userAgent);

const SCROLLER: CSSProperties = {
  border: '0 solid transparent',
  display: 'flex',
  flex: 1,
  // With this direction scrolling begins at the lower end, and rows that grow above don't move the
  // rest.
  flexDirection: 'column-reverse',
  minHeight: 0,
  // Draws the focus ring inside the list, where the page's edges don't cut it off.
  outlineOffset: -2,
  overflowAnchor: 'none',
  overflowX: 'hidden',
  overflowY: 'auto',
  overscrollBehavior: 'contain',
};

const CONTENT: CSSProperties = { flex: 'none', position: 'relative' };
const ROWS: CSSProperties = { left: 0, position: 'absolute', right: 0 };
/** As a flex container, a row includes its content's margins in its height. */
const ROW: CSSProperties = { display: 'flex', flexDirection: 'column' };
