import { NodeWebSocket } from '@/platform/node-web-socket';
import type * as Phones from './websocket';

export const openSocket: typeof Phones.openSocket = (address, { protocols, headers } = {}) => {
  const socket = new NodeWebSocket(address, protocols, { headers });
  socket.binaryType = 'arraybuffer';
  // The types of browsers and of the package differ only in what nobody here uses.
  return socket as unknown as WebSocket;
};
