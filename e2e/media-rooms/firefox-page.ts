/**
 * Runs in Firefox, which the tests can start but not drive: the page's address says which call to
 * join, and where to report how that went.
 */

import './call-page.ts';

const { reports, ...joining } = JSON.parse(decodeURIComponent(location.hash.slice(1)));
const report = (body: string) => fetch(reports, { method: 'POST', mode: 'no-cors', body });

/** How long this page takes for each answer of the media server, as on a slow machine. */
const ANSWERING_MS = 300;
const connection = RTCPeerConnection.prototype;
const { setRemoteDescription } = connection;
connection.setRemoteDescription = async function (answer: RTCSessionDescriptionInit) {
  await pause(ANSWERING_MS);
  return Reflect.apply(setRemoteDescription, this, [answer]);
};

call
  .join(joining)
  .then(() => call.speak(joining.meetingId))
  .then(
    () => report('speaks'),
    (error) => report(String(error)),
  );
joining.people.forEach(reportHearing);

async function reportHearing(person: string): Promise<void> {
  while ((await call.received(person)).sound < 0.01) await pause(200);
  await report(`hears ${person}`);
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
