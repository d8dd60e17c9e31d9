import type * as Phones from './screen-reader';

const region = document.createElement('div');
region.ariaLive = 'polite';
region.style.cssText = 'clip-path: inset(50%); height: 1px; overflow: hidden; width: 1px;';

// Screen readers notice only changes within an element that is already in the page. The closed
// shadow root hides the text from the browser tests, which would otherwise find it twice. The host
// is a `span`, because the page's styles take a `div` in this place for a modal window.
const host = document.createElement('span');
host.style.cssText = 'left: 0; position: fixed; top: 0;';
host.attachShadow({ mode: 'closed' }).append(region);
document.body.append(host);

// While the page was hidden, the app may have been locked. Without this, an announced message could
// still be read.
document.addEventListener('visibilitychange', () => region.replaceChildren());

export const announce: typeof Phones.announce = (text) => {
  // A new element is needed, because the same text may have to be said twice.
  const line = document.createElement('p');
  line.textContent = text;
  region.replaceChildren(line);
};

/** In browsers the screen reader follows the focus, which `covered-page` moves. */
export const leadReaderTo: typeof Phones.leadReaderTo = () => () => {};
