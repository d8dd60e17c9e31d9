/**
 * The space bar also has to press elements with these roles. React Native for the web lets it press
 * buttons only.
 */
const ALSO_PRESSED = ['checkbox', 'menuitem', 'radio', 'switch', 'tab'];

document.addEventListener('keydown', (event) => {
  const control = event.target as HTMLElement;
  if (event.key !== ' ' || !ALSO_PRESSED.includes(control.getAttribute('role') ?? '')) return;
  // Otherwise the space bar would also scroll the page.
  event.preventDefault();
  if (!event.repeat) control.click();
});
