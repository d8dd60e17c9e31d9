export interface SocketOptions {
  protocols?: string[];
  headers?: Record<string, string>;
}

/** React Native takes headers too, which the type of browsers doesn't know. */
type Constructor = new (
  address: string,
  protocols: string[] | undefined,
  options: { headers: Record<string, string> },
) => WebSocket;

/** Messages arrive as `ArrayBuffer`. Browsers send neither headers nor subprotocols. */
export function openSocket(address: string, options: SocketOptions = {}): WebSocket {
  const { protocols, headers = {} } = options;
  const socket = new (WebSocket as unknown as Constructor)(address, protocols, { headers });
  socket.binaryType = 'arraybuffer';
  return socket;
}
