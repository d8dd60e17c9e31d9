import { SignalRequest, SignalResponse } from '@livekit/protocol';
import { NodeWebSocket } from '@/platform/node-web-socket';

export type RoomMessage = SignalResponse['message'];
type Request = NonNullable<NonNullable<ConstructorParameters<typeof SignalRequest>[0]>['message']>;

export type Signalling = Awaited<ReturnType<typeof openSignalling>>;

interface Listeners {
  message(message: RoomMessage): void;
  /** Called when the socket closes, unless it never opened. */
  closed(): void;
}

/**
 * Connects to a room's media server. The address contains only the access token and no request to
 * join with media, so the server counts the device as present without media.
 */
export async function openSignalling(url: string, token: string, { message, closed }: Listeners) {
  const socket = new NodeWebSocket(`${url}/rtc/v1?access_token=${token}`);
  socket.on('message', (bytes: Buffer) => message(SignalResponse.fromBinary(bytes).message));
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject));
  socket.on('close', closed);

  return {
    send: (message: Request) => socket.send(new SignalRequest({ message }).toBinary(), () => {}),
    close: () => socket.close(),
  };
}
