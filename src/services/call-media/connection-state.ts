import { ConnectionState, type SfuRoom } from '@/platform/calls/sfu-media';
import { sfuTransports } from '@/platform/calls/sfu-transports';

/** "failed" is reported only if connecting has failed, just before the room is left. */
export type MediaConnState = 'idle' | 'connecting' | 'connected' | 'reconnecting' | 'failed';

const STATES: Record<string, MediaConnState> = {
  [ConnectionState.Connecting]: 'connecting',
  [ConnectionState.Connected]: 'connected',
  // Only the signalling is lost. Sound and video still arrive.
  [ConnectionState.SignalReconnecting]: 'connected',
  [ConnectionState.Reconnecting]: 'reconnecting',
};

export const mapState = (roomState: string): MediaConnState => STATES[roomState] ?? 'idle';

/** Whether no media arrive any more. The room itself reports that much later. */
export function isCutOff(room: SfuRoom): boolean {
  const connection = sfuTransports(room).publisher?.states().connection;
  return connection === 'disconnected' || connection === 'failed';
}
