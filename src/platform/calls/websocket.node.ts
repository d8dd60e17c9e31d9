import { NodeWebSocket } from '@/platform/node-web-socket';
import type * as Phones from './websocket';

export const openSocket: typeof Phones.openSocket = (address, { protocols, headers } = {}) => {
  const socket = new NodeWebSocket(address, protocols, { headers });
  socket.binaryType = 'arraybuffer';
  // The package's type and the browser's type differ only in members that the app doesn't use.
  return socket as unknown as WebSocket;
};
