import type * as Phones from './websocket';

/**
 * A browser can't send headers, and closes the connection if the server doesn't select a
 * subprotocol that was offered. So none is offered, and `protocol` stays empty.
 */
export const openSocket: typeof Phones.openSocket = (address) => {
  const socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';
  return socket;
};
