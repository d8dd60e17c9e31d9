import type { Room } from 'livekit-client';

/**
 * Runs `adapt` for the object with which a room talks to its server. Each time the app connects the
 * room, it may get a new one.
 */
export function adaptEngines(
  { localParticipant }: Room,
  adapt: (engine: Room['engine']) => void,
): void {
  const setUp = localParticipant.setupEngine.bind(localParticipant);
  localParticipant.setupEngine = (engine) => {
    setUp(engine);
    adapt(engine);
  };
  adapt(localParticipant.engine);
}
