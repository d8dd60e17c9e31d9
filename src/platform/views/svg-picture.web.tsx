import type * as Phones from './svg-picture';

/**
 * Shown as an `img`, so that each drawing is a document of its own. If two drawings were part of
 * the page, equal ids in them would clash.
 */
export const SvgPicture: typeof Phones.SvgPicture = ({ xml, size }) => (
  <img
    alt=""
    draggable={false}
    height={size}
    src={`data:image/svg+xml,${encodeURIComponent(xml)}`}
    width={size}
  />
);
