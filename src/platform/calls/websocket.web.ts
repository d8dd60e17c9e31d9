import type * as Phones from './websocket';

/**
 * A browser can't send headers, and breaks off when a subprotocol that it offered isn't selected. So
 * it offers none, and `protocol` stays empty.
 */
export const openSocket: typeof Phones.openSocket = (address) => {
  const socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';
  return socket;
};
