// Safari keeps a page that was left asleep, for its back button. An app that is woken has lost its
// databases and its lock against other tabs, so it starts anew.
addEventListener('pageshow', ({ persisted }) => persisted && location.reload());
