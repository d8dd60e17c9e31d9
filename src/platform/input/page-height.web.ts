/**
 * From this many pixels on, the page counts as covered by a keyboard. That is more than a rounding
 * error, and less than the bar of buttons that iPhones show above a keyboard.
 */
const LEAST_COVERED_H = 40;

// Browsers on iPhones lay the keyboard over the page and push the page up. All others shrink the
// page.
const view = window.visualViewport;
view?.addEventListener('resize', () => {
  const page = document.documentElement;
  // Without `scale`, the keyboard would seem to cover a page that the user has zoomed in.
  const height = view.height * view.scale;
  if (page.clientHeight - height < LEAST_COVERED_H) {
    page.style.removeProperty('--page-height');
    return;
  }
  page.style.setProperty('--page-height', `${height}px`);
  scrollTo(0, 0);
});
