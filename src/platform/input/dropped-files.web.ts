/**
 * The app takes no dropped files. Without this, some browsers would open them in place of the app.
 */
document.addEventListener('dragover', (event) => {
  if (!event.dataTransfer?.types.includes('Files')) return;
  event.preventDefault();
  // Shows by the pointer that files can't be dropped here.
  event.dataTransfer.dropEffect = 'none';
});
