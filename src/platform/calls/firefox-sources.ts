/** The line with which an answer announces that packets name their section. */
const NAMING = /^a=extmap:\S+ urn:ietf:params:rtp-hdrext:sdes:mid\s+/gm;

/**
 * Lets Firefox hear and see whoever joins a meeting in which somebody else has sent nothing yet, for
 * example because their microphone is muted.
 *
 * The first packets of a newcomer may arrive before the media server's answer that describes them.
 * They name their section of that answer, which Firefox doesn't know yet. So it takes them for the
 * silent member's, and then never plays the newcomer. If packets name no section, Firefox accepts
 * only the sources that the answer lists. So this hides the names wherever there is such a list.
 */
export function keepSourcesApart(): void {
  if (!/Firefox/.test(navigator.userAgent) || typeof RTCPeerConnection === 'undefined') return;
  const connection = RTCPeerConnection.prototype;
  const { setRemoteDescription } = connection;
  connection.setRemoteDescription = function ({ type, sdp }: RTCSessionDescriptionInit) {
    const description = { type, sdp: type === 'answer' ? sdp && hideNames(sdp) : sdp };
    return Reflect.apply(setRemoteDescription, this, [description]);
  };
}

const hideNames = (answer: string): string =>
  answer
    .split(/^(?=m=)/m)
    .map((section) => (listsSource(section) ? section.replace(NAMING, '') : section))
    .join('');

const listsSource = (section: string): boolean =>
  /^a=sendonly/m.test(section) && /^a=ssrc:/m.test(section);
