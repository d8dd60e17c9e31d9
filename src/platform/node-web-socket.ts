import { WebSocket } from 'ws';

/** As in browsers, an error without a listener doesn't end the process. */
export class NodeWebSocket extends WebSocket {
  constructor(...args: ConstructorParameters<typeof WebSocket>) {
    super(...args);
    this.on('error', () => {});
  }
}
