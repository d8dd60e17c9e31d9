import { SignalRequest, SignalResponse } from '@livekit/protocol';
import { NodeWebSocket } from '@/platform/node-web-socket';

export type RoomMessage = SignalResponse['message'];
type Request = NonNullable<NonNullable<ConstructorParameters<typeof SignalRequest>[0]>['message']>;

export type Signalling = Awaited<ReturnType<typeof openSignalling>>;

interface Listeners {
  message(message: RoomMessage): void;
  /** Only after it was open. */
  closed(): void;
}

/** Without a request to join beside its ticket, a device is in the room as one that has no media. */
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
