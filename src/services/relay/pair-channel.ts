import { logFailure } from '@/lib/errors';
import { type PairMessage, publishPairMessage } from './pair-message';
import type { RelayTransport } from './relay-transport';

/**
 * When a pairing message is sent again, counted from the first time. The new device may be asleep
 * or offline. After the last repetition, the pairing code has expired or soon will.
 */
const RESEND_MS = [1500, 3500, 6000, 9000, 13_000, 20_000, 30_000, 45_000, 60_000, 90_000];

/**
 * Sends a message to a new device that is being signed in with a code. Resolves when it was sent
 * for the first time, and repeats it for 90 seconds, in case the new device is offline.
 */
export async function publishPairChannel(
  transport: RelayTransport | null,
  isConnected: () => Promise<boolean>,
  message: PairMessage,
  method?: string,
): Promise<void> {
  if (!transport) throw new Error('relay-service 未启动,无法发配对消息');
  const unreached = () => new Error('消息通道连接较慢,请检查网络后重试');
  if (!(await isConnected())) throw unreached();
  await publishPairMessage(transport, message, method).catch((error) => {
    logFailure('[relay-service] 配对授权发送失败:')(error);
    throw unreached();
  });
  const resend = () =>
    publishPairMessage(transport, message, method).catch(
      logFailure('[relay-service] 配对授权补发失败(忽略):'),
    );
  for (const delay of RESEND_MS) setTimeout(resend, delay);
}
