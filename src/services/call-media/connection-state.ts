import { ConnectionState, type SfuRoom } from '@/platform/calls/sfu-media';
import { sfuTransports } from '@/platform/calls/sfu-transports';

/**
 * The state of the connection to a media room. "failed" is reported only if entering the room has
 * failed, just before it is left.
 */
export type MediaConnState = 'idle' | 'connecting' | 'connected' | 'reconnecting' | 'failed';

const STATES: Record<string, MediaConnState> = {
  [ConnectionState.Connecting]: 'connecting',
  [ConnectionState.Connected]: 'connected',
  // The room has only lost the channel for its control messages. Sound and video still arrive.
  [ConnectionState.SignalReconnecting]: 'connected',
  [ConnectionState.Reconnecting]: 'reconnecting',
};

export const mapState = (roomState: string): MediaConnState => STATES[roomState] ?? 'idle';

/**
 * Whether this device no longer receives sound and video. The room itself reports that much later.
 */
export function isCutOff(room: SfuRoom): boolean {
  const connection = sfuTransports(room).publisher?.states().connection;
  return connection === 'disconnected' || connection === 'failed';
}
