import { pushCallNoise, pushLog } from '@/diagnostics/push-diag-log';
import { messageOf } from '@/lib/errors';
import { watchNetwork } from '@/platform/network';

let isStarted = false;

/** Logs each change of the network, which helps to explain dropped calls. */
export function startNetDiag(): void {
  if (isStarted) return;
  isStarted = true;
  let last = '';
  try {
    watchNetwork(({ type, isConnected }) => {
      const key = `${type}|${isConnected}`;
      if (key === last) return;
      last = key;
      pushCallNoise('net', 'info', 'net change', { type, connected: isConnected ?? '-' });
    });
  } catch (error) {
    const ctx = { err: messageOf(error).slice(0, 160) };
    pushLog('call', 'warn', 'net diag unavailable', { ctx });
  }
}
