/** No page takes files that are dropped on it. Some browsers would open them in place of the app. */
document.addEventListener('dragover', (event) => {
  if (!event.dataTransfer?.types.includes('Files')) return;
  event.preventDefault();
  // The pointer shows it, and nothing is dropped.
  event.dataTransfer.dropEffect = 'none';
});
