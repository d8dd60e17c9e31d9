import { logFailure } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { openSocket } from '@/platform/calls/websocket';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import { base64UrlEncode } from '@/services/crypto/base64url';
import { meetingChannelUrl, meetingRequestId } from '@/services/meeting/meeting-join';
import { createWarmUps } from './warm-ups';

const TIMEOUT_MS = 3000;

interface ControlPrewarmPorts {
  openSocket(address: string): WebSocket;
  nowMonotonic(): number;
}

/**
 * Briefly opens the connection over which a media server runs meetings, so that a call can open it
 * faster later.
 */
export function createControlPrewarmer({ openSocket, nowMonotonic }: ControlPrewarmPorts) {
  const warmUps = createWarmUps(nowMonotonic);

  const knock = (address: string, { signal }: AbortController) =>
    new Promise<void>((resolve, reject) => {
      const socket = openSocket(address);
      const timer = setTimeout(end, TIMEOUT_MS, 'timed out');
      const abort = () => end('aborted');
      signal.addEventListener('abort', abort);
      socket.onopen = () => end();
      socket.onerror = () => end('socket error');
      socket.onclose = () => end('socket closed');

      function end(failure?: string) {
        clearTimeout(timer);
        signal.removeEventListener('abort', abort);
        socket.onopen = socket.onerror = socket.onclose = null;
        socket.close();
        if (failure) reject(new Error(`control prewarm ${failure}`));
        else resolve();
      }
    });

  return {
    invalidate: warmUps.invalidate,

    /**
     * Connects to a media server and closes the connection again. Never fails, because calls also
     * work without this preparation. `meetingId` is only used in the log.
     */
    async warm(apiUrl: string, meetingId = ''): Promise<void> {
      try {
        // The server wants a meeting id in the address. It always gets a random one, because nobody
        // joins that meeting.
        const address = meetingChannelUrl(apiUrl, base64UrlEncode(meetingRequestId()));
        await warmUps.run(
          new URL(address).host,
          (stop) =>
            measureCallStep(meetingId, 'control_channel_prewarm', () => knock(address, stop)),
          logFailure('[control-prewarm] warm-up skipped:'),
        );
      } catch (error) {
        logFailure('[control-prewarm] endpoint rejected')(error);
      }
    },
  };
}

export const controlChannelPrewarmer = createControlPrewarmer({ openSocket, nowMonotonic });
