/** React Native for the web lets the space bar press buttons only. */
const ALSO_PRESSED = ['checkbox', 'menuitem', 'radio', 'switch', 'tab'];

document.addEventListener('keydown', (event) => {
  const control = event.target as HTMLElement;
  if (event.key !== ' ' || !ALSO_PRESSED.includes(control.getAttribute('role') ?? '')) return;
  // The page would scroll.
  event.preventDefault();
  if (!event.repeat) control.click();
});
