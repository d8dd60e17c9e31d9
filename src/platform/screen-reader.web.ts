import type * as Phones from './screen-reader';

const region = document.createElement('div');
region.ariaLive = 'polite';
region.style.cssText = 'clip-path: inset(50%); height: 1px; overflow: hidden; width: 1px;';

// Screen readers only notice what changes in a region that they know. In a closed root the page's own
// texts aren't found twice. A `div` would be laid out like a window.
const host = document.createElement('span');
host.style.cssText = 'left: 0; position: fixed; top: 0;';
host.attachShadow({ mode: 'closed' }).append(region);
document.body.append(host);

// The app may be locked when the page is seen again, and what somebody wrote would still be found.
document.addEventListener('visibilitychange', () => region.replaceChildren());

export const announce: typeof Phones.announce = (text) => {
  // A new element, as the same words can be said again.
  const line = document.createElement('p');
  line.textContent = text;
  region.replaceChildren(line);
};

/** Here the focus leads them: see `covered-page`. */
export const leadReaderTo: typeof Phones.leadReaderTo = () => () => {};
