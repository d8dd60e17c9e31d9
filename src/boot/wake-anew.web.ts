// Safari keeps a page that was left asleep, for its back button. An app that is woken has lost its
// databases and its lock against other tabs, so it starts anew.
addEventListener('pageshow', ({ persisted }) => {
  if (!persisted) return;
  // Another tab may run the app by now. So this page connects to nothing until the new one is there.
  const policy = `<meta http-equiv="Content-Security-Policy" content="connect-src 'none'">`;
  document.head.insertAdjacentHTML('beforeend', policy);
  location.reload();
});
