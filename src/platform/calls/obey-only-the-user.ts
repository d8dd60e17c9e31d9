import type { Room } from 'livekit-client';

/**
 * Ignores the media server's wish to turn the microphone or camera on or off. The caller may have
 * chosen the server, and it could turn on what the user has turned off.
 */
export function obeyOnlyTheUser({ localParticipant }: Room): void {
  const setUp = localParticipant.setupEngine.bind(localParticipant);
  // Each new connection has a new engine.
  localParticipant.setupEngine = (engine) => {
    setUp(engine);
    engine.removeAllListeners('remoteMute');
  };
  localParticipant.engine.removeAllListeners('remoteMute');
}
