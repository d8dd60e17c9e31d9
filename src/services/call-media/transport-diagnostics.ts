import { callTag } from '@/diagnostics/create-push-diag-log';
import { pushLog } from '@/diagnostics/push-diag-log';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { RoomEvent, type SfuRoom, type SfuTransport } from '@/platform/calls/sfu-media';
import { onSfuTransports, sfuTransports } from '@/platform/calls/sfu-transports';

const SAMPLE_INTERVAL_MS = 200;

/** The recorded steps of a connection, and the names of their times in the log. */
const PC_MARK_FIELDS = {
  signal: 'signalMs',
  'sig_have-local-offer': 'offerSetMs',
  sig_stable: 'answerSetMs',
  gather_gathering: 'gatherStartMs',
  gather_complete: 'gatherDoneMs',
  cand_host: 'hostCandMs',
  cand_srflx: 'srflxCandMs',
  cand_relay: 'relayCandMs',
  ice_checking: 'iceCheckingMs',
  ice_connected: 'iceConnectedMs',
  pc_connecting: 'pcConnectingMs',
  pc_connected: 'pcConnectedMs',
} as const;

const CANDIDATE_TYPES = ['host', 'srflx', 'prflx', 'relay'];

interface TransportDiagnosticsPorts {
  pushLog: typeof pushLog;
  nowMonotonic(): number;
  transports: { sfuTransports: typeof sfuTransports; onSfuTransports: typeof onSfuTransports };
}

/** Shows in the call diagnostics where the time went when a call connects slowly or not at all. */
export function createTransportDiagnostics(ports: TransportDiagnosticsPorts) {
  const { pushLog, nowMonotonic, transports } = ports;

  /** Logs the steps of connecting to a room until the returned function is called. */
  return function observeLiveKitConnect(room: SfuRoom, callId: string) {
    const startedAt = nowMonotonic();
    const sinceStart = () => Math.round(nowMonotonic() - startedAt);
    const marks = createMarks(sinceStart);
    const attached = new Set<RTCPeerConnection>();
    let lastStates = '';
    let isOver = false;

    const write = (stage: string, fields: object = {}) =>
      pushLog('call', 'info', 'connect-timing', {
        ctx: { mid: callTag(callId), callId, stage, sinceConnectMs: sinceStart(), ...fields },
      });

    function sample(): void {
      if (isOver) return;
      try {
        const { publisher, subscriber } = transports.sfuTransports(room);
        const states = {
          ...statesOf('publisher', publisher),
          ...statesOf('subscriber', subscriber),
        };
        const text = JSON.stringify(states);
        if (text === lastStates) return;
        lastStates = text;
        write('livekit_transport_state', states);
      } catch (error) {
        write('livekit_state_unavailable', { errorType: errorType(error) });
        stop();
      }
    }

    function attach(): void {
      try {
        const connection = transports.sfuTransports(room).publisher?.peerConnection;
        if (!connection?.addEventListener || attached.has(connection)) return;
        attached.add(connection);
        watchProgress(connection, marks.mark);
      } catch (error) {
        const name = errorType(error);
        console.warn('[transport-diagnostics] cannot observe the peer connection:', name);
      }
    }

    function look(): void {
      attach();
      sample();
    }

    const onSignalConnected = () => {
      marks.mark('signal');
      write('livekit_signal_connected');
      look();
    };
    const onReconnecting = () => void write('livekit_reconnecting');
    const onSignalReconnecting = () => void write('livekit_signal_reconnecting');
    room.on(RoomEvent.SignalConnected, onSignalConnected);
    room.on(RoomEvent.Reconnecting, onReconnecting);
    room.on(RoomEvent.SignalReconnecting, onSignalReconnecting);
    const leaveTransports = transports.onSfuTransports(room, attach);
    const timer = setInterval(look, SAMPLE_INTERVAL_MS);

    function stop(): void {
      isOver = true;
      clearInterval(timer);
      room.off(RoomEvent.SignalConnected, onSignalConnected);
      room.off(RoomEvent.Reconnecting, onReconnecting);
      room.off(RoomEvent.SignalReconnecting, onSignalReconnecting);
      leaveTransports();
    }

    /** Logs the network path of one transport. Returns its round-trip time if it is known. */
    async function writePath(
      direction: string,
      transport: SfuTransport | null,
    ): Promise<number | undefined> {
      if (!transport) {
        write('livekit_selected_path', { direction, available: false });
        return undefined;
      }
      try {
        const path = summarizeSelectedTransport(await transport.getStats());
        write('livekit_selected_path', { direction, available: true, ...path });
        return path.rttMs;
      } catch (error) {
        write('livekit_stats_unavailable', { direction, errorType: errorType(error) });
        return undefined;
      }
    }

    return (outcome: 'done' | 'failed'): void => {
      sample();
      if (!isOver) stop();
      write('livekit_connect_finished', { outcome });

      const { publisher, subscriber } = pathsOf(room);
      void writePath('publisher', publisher).then((rttMs) =>
        write('livekit_connect_phases', {
          outcome,
          ...marks.fields(),
          ...(rttMs !== undefined && { rttMs }),
        }),
      );
      void writePath('subscriber', subscriber);
    };
  };

  function pathsOf(room: SfuRoom): ReturnType<typeof sfuTransports> {
    try {
      return transports.sfuTransports(room);
    } catch {
      // `sample` also reads the transports, and has already logged this error.
      return { publisher: null, subscriber: null };
    }
  }
}

/** Stores when each step of connecting was first reached. */
function createMarks(clock: () => number) {
  const times = new Map<string, number>();
  return {
    mark(key: string): void {
      if (!times.has(key)) times.set(key, clock());
    },
    fields: (): Record<string, number> =>
      Object.fromEntries(
        Object.entries(PC_MARK_FIELDS).flatMap(([mark, field]) => {
          const time = times.get(mark);
          return time === undefined ? [] : [[field, time]];
        }),
      ),
  };
}

function watchProgress(connection: RTCPeerConnection, mark: (key: string) => void): void {
  connection.addEventListener('signalingstatechange', () =>
    mark(`sig_${connection.signalingState}`),
  );
  connection.addEventListener('icegatheringstatechange', () =>
    mark(`gather_${connection.iceGatheringState}`),
  );
  connection.addEventListener('iceconnectionstatechange', () =>
    mark(`ice_${connection.iceConnectionState}`),
  );
  connection.addEventListener('connectionstatechange', () =>
    mark(`pc_${connection.connectionState}`),
  );
  connection.addEventListener('icecandidate', ({ candidate }) => {
    const type = / typ (host|srflx|prflx|relay)\b/.exec(candidate?.candidate ?? '')?.[1];
    if (type) mark(`cand_${type}`);
  });
}

type StatsEntry = Record<string, unknown>;

interface SelectedPath {
  selected: boolean;
  localType?: string;
  remoteType?: string;
  protocol?: string;
  relayProtocol?: string;
  rttMs?: number;
}

/** Describes the network path of a connection without its addresses. */
export function summarizeSelectedTransport(report: ReadonlyMap<string, StatsEntry>): SelectedPath {
  const entries = [...report.values()];
  const selectedId = entries.find(
    ({ type, selectedCandidatePairId }) => type === 'transport' && selectedCandidatePairId,
  )?.selectedCandidatePairId;
  const pair = entries.find(
    ({ type, id, selected, state }) =>
      type === 'candidate-pair' &&
      (selectedId ? id === selectedId : selected === true && state === 'succeeded'),
  );
  if (!pair) return { selected: false };

  const find = (side: string, id: unknown) =>
    entries.find((entry) => entry.type === side && entry.id === id);
  const local = find('local-candidate', pair.localCandidateId);
  const remote = find('remote-candidate', pair.remoteCandidateId);
  const seconds = pair.currentRoundTripTime;
  return {
    selected: true,
    localType: oneOf(CANDIDATE_TYPES, local?.candidateType),
    remoteType: oneOf(CANDIDATE_TYPES, remote?.candidateType),
    protocol: oneOf(['udp', 'tcp'], local?.protocol),
    relayProtocol: oneOf(['udp', 'tcp', 'tls'], local?.relayProtocol),
    ...(typeof seconds === 'number' &&
      Number.isFinite(seconds) &&
      seconds >= 0 && { rttMs: Math.round(seconds * 1000) }),
  };
}

const oneOf = (known: readonly string[], value: unknown): string =>
  known.find((word) => word === value) ?? 'unknown';

const statesOf = (name: string, transport: SfuTransport | null) => {
  if (!transport) return {};
  const { connection, ice, signaling } = transport.states();
  return {
    [`${name}Connection`]: connection,
    [`${name}Ice`]: ice,
    [`${name}Signaling`]: signaling,
  };
};

const errorType = (error: unknown): string => (error instanceof Error ? error.name : typeof error);

export const observeLiveKitConnect = createTransportDiagnostics({
  pushLog,
  nowMonotonic,
  transports: { sfuTransports, onSfuTransports },
});
