import type * as Phones from './svg-picture';

/** A document of its own: within the page, equal names in two drawings would stand for one thing. */
export const SvgPicture: typeof Phones.SvgPicture = ({ xml, size }) => (
  <img
    alt=""
    draggable={false}
    height={size}
    src={`data:image/svg+xml,${encodeURIComponent(xml)}`}
    width={size}
  />
);
