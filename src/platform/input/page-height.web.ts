/** More than rounding makes, less than the bar of buttons that iPhones show above a keyboard. */
const LEAST_COVERED_H = 40;

// Other browsers shrink the page when the keyboard comes up. Those of iPhones lay it over the page,
// and push the page up to where somebody types.
const view = window.visualViewport;
view?.addEventListener('resize', () => {
  const page = document.documentElement;
  // Undoes what somebody has enlarged.
  const height = view.height * view.scale;
  if (page.clientHeight - height < LEAST_COVERED_H) {
    page.style.removeProperty('--page-height');
    return;
  }
  page.style.setProperty('--page-height', `${height}px`);
  scrollTo(0, 0);
});
