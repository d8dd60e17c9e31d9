import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { type PairMessage, subscribePairMessage } from '@/services/relay/pair-message';
import type { RelayTransport } from '@/services/relay/relay-transport';

const RETRY_MS = 2000;

export type PairTransport = Pick<RelayTransport, 'connect' | 'disconnect' | 'subscribe'>;

interface PairReceiverPorts {
  /**
   * The connection that the signed-in identity uses already, so the receiver must not close it.
   * Null if nobody is signed in.
   */
  sharedTransport(): Promise<PairTransport | null>;
  /**
   * Creates a connection to the relay for a phone without an identity. The receiver opens and
   * closes it.
   */
  temporaryTransport(): PairTransport;
}

export type PairReceiver = ReturnType<typeof createPairReceiver>;

/**
 * Waits on a new device until another device of the identity grants it access. Each receiver is
 * used once.
 */
export function createPairReceiver({ sharedTransport, temporaryTransport }: PairReceiverPorts) {
  let transport: PairTransport | null = null;
  let temporary: PairTransport | null = null;
  let stopListening = () => {};
  let opening: Promise<void> | undefined;
  let closing: Promise<void> | undefined;

  async function connect(): Promise<void> {
    const shared = await sharedTransport();
    if (closing) return;
    if (!shared) {
      temporary ??= temporaryTransport();
      await temporary.connect();
      if (closing) return;
    }
    transport = shared ?? temporary;
    const which = shared ? '复用账号 Waku 连接' : '启用临时 Waku 连接';
    console.log(`[pair] 配对接收${which}`);
  }

  /**
   * Connects to the relay, and retries without telling the user: the pairing code is already on the
   * screen, and somebody may scan it before this phone is connected.
   */
  async function keepConnecting(): Promise<void> {
    const failed = logFailure('[pair] 配对通道连接失败(稍后重试):');
    while (!closing && !(await connect().then(() => true, failed))) await pause(RETRY_MS);
  }

  async function disconnect(): Promise<void> {
    stopListening();
    await opening;
    const own = temporary;
    transport = null;
    temporary = null;
    await own?.disconnect();
  }

  return {
    /** Connects to the relay. Failed attempts are repeated until the receiver is closed. */
    async open(): Promise<void> {
      if (closing) throw new Error('PairReceiver 已关闭');
      opening ??= keepConnecting();
      return opening;
    },

    /**
     * Listens for messages on this channel, and no longer on the previous one. `handle` may get the
     * same message several times.
     */
    listen(channelId: string, handle: (message: PairMessage) => void): void {
      if (!transport || closing) throw new Error('PairReceiver 未 open 或已关闭');
      stopListening();
      stopListening = subscribePairMessage(transport, channelId, handle);
    },

    close(): Promise<void> {
      closing ??= disconnect();
      return closing;
    },
  };
}
