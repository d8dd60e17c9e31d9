import { WebSocket } from 'ws';

/** As in browsers, an error that nobody waits for any more is no concern of the process. */
export class NodeWebSocket extends WebSocket {
  constructor(...args: ConstructorParameters<typeof WebSocket>) {
    super(...args);
    this.on('error', () => {});
  }
}
