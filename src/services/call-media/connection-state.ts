import { ConnectionState, type SfuRoom } from '@/platform/calls/sfu-media';
import { sfuTransports } from '@/platform/calls/sfu-transports';

/** "failed" comes only from a failed connect, right before the room is given up. */
export type MediaConnState = 'idle' | 'connecting' | 'connected' | 'reconnecting' | 'failed';

const STATES: Record<string, MediaConnState> = {
  [ConnectionState.Connecting]: 'connecting',
  [ConnectionState.Connected]: 'connected',
  // Sound and picture flow on while only the signalling is lost.
  [ConnectionState.SignalReconnecting]: 'connected',
  [ConnectionState.Reconnecting]: 'reconnecting',
};

export const mapState = (roomState: string): MediaConnState => STATES[roomState] ?? 'idle';

/** Whether nothing comes through. The room notices much later, and then hopes for the signalling. */
export function isCutOff(room: SfuRoom): boolean {
  const connection = sfuTransports(room).publisher?.states().connection;
  return connection === 'disconnected' || connection === 'failed';
}
