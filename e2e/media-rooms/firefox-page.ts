/**
 * Runs in Firefox, which the tests can start but not drive: the page's address says which call to
 * join, and where to report how that went.
 */

import './call-page.ts';

const { reports, ...joining } = JSON.parse(decodeURIComponent(location.hash.slice(1)));
const report = (body: string) => fetch(reports, { method: 'POST', mode: 'no-cors', body });

call
  .join(joining)
  .then(() => call.speak(joining.meetingId))
  .then(
    () => report('speaks'),
    (error) => report(String(error)),
  );
