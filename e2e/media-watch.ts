import type { Page } from 'playwright';

declare global {
  var watchedMedia: { connections: RTCPeerConnection[]; devices: MediaStreamTrack[] };
}

/**
 * Reloads the page, and then measures the sound and video that it receives in calls, and tells
 * which microphones and cameras are on.
 */
export async function watchMedia(page: Page) {
  await page.addInitScript(() => {
    const watched = { connections: [] as RTCPeerConnection[], devices: [] as MediaStreamTrack[] };
    globalThis.watchedMedia = watched;
    globalThis.RTCPeerConnection = new Proxy(RTCPeerConnection, {
      construct(Connection, args: ConstructorParameters<typeof RTCPeerConnection>) {
        const connection = new Connection(...args);
        watched.connections.push(connection);
        return connection;
      },
    });
    const devices = navigator.mediaDevices;
    const open = devices.getUserMedia.bind(devices);
    devices.getUserMedia = async (wishes) => {
      const stream = await open(wishes);
      watched.devices.push(...stream.getTracks());
      return stream;
    };
  });
  await page.reload();

  return {
    /** The energy of decoded sound and the number of decoded frames, since the page was loaded. */
    received: () =>
      page.evaluate(async () => {
        const sum = { sound: 0, pictures: 0 };
        for (const connection of watchedMedia.connections) {
          for (const stats of (await connection.getStats()).values()) {
            if (stats.type !== 'inbound-rtp') continue;
            sum.sound += stats.totalAudioEnergy ?? 0;
            sum.pictures += stats.framesDecoded ?? 0;
          }
        }
        return sum;
      }),

    /** The number of other people who can really be heard, and of those who can be seen. */
    others: () =>
      page.evaluate(async () => {
        const count = { heard: 0, seen: 0 };
        for (const connection of watchedMedia.connections) {
          for (const stats of (await connection.getStats()).values()) {
            if (stats.type !== 'inbound-rtp') continue;
            if (stats.totalAudioEnergy > 0) count.heard += 1;
            if (stats.framesDecoded > 0) count.seen += 1;
          }
        }
        return count;
      }),

    /** The microphones and cameras that are on. */
    recording: () =>
      page.evaluate(() =>
        watchedMedia.devices.flatMap(({ kind, readyState }) =>
          readyState === 'live' ? [kind] : [],
        ),
      ),
  };
}
