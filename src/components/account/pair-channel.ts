import { createNativeWakuTransport } from '@/platform/waku';
import { relayService } from '@/services/relay/relay-service';
import { createPairReceiver } from './create-pair-receiver';

export type { PairReceiver } from './create-pair-receiver';

/** Sends a new device the grant that lets it into the identity. */
export const { publishPairChannel } = relayService;

export const newPairReceiver = () =>
  createPairReceiver({
    sharedTransport: relayService.pairReceiverTransport,
    temporaryTransport: createNativeWakuTransport,
  });
