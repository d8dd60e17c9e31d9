/**
 * The app takes nothing that is dropped, except for texts in its fields. Without this, some browsers
 * would open files and links in place of the app.
 */
document.addEventListener('dragover', (event) => {
  const { dataTransfer, target } = event;
  const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
  if (!dataTransfer || (isField && !dataTransfer.types.includes('Files'))) return;
  event.preventDefault();
  // Shows by the pointer that nothing can be dropped here.
  dataTransfer.dropEffect = 'none';
});
