import {
  type AddTrackRequest,
  DisconnectReason,
  LeaveRequest_Action,
  ParticipantInfo,
  ParticipantInfo_State,
  RequestResponse_Reason,
  type SessionDescription,
  type SignalRequest,
  SignalTarget,
} from '@livekit/protocol';
import { createConnection } from './connection.ts';
import type { Section } from './sdp.ts';
import type { Signalling } from './signalling.ts';
import type { Rights } from './tickets.ts';
import { createTrack, newSid, type Track } from './track.ts';

export type Member = ReturnType<typeof createMember>;

export interface MemberPorts {
  identity: string;
  rights: Rights;
  autoSubscribe: boolean;
  /**
   * Whether the member has a media connection. Without one, its tracks stay silent, and are
   * published at once instead of after its next offer.
   */
  hasMedia: boolean;
  signalling: Signalling;
  /**
   * Called when the member's state, tracks or rights change, or when it chooses other tracks to
   * receive.
   */
  onChange(): void;
  onGone(): void;
}

/** One device in a room. It exists as long as its socket. */
export function createMember(ports: MemberPorts) {
  const { identity, autoSubscribe, hasMedia, signalling, onChange } = ports;
  const { send } = signalling;
  const sid = newSid('PA');
  const joinedAtMs = BigInt(Date.now());
  let { rights } = ports;
  let state = hasMedia ? ParticipantInfo_State.JOINED : ParticipantInfo_State.ACTIVE;
  let version = 0;
  /**
   * The tracks that the client has announced. Each is published once an offer has a section for it.
   */
  const announced = new Set<Track>();
  const published = new Set<Track>();
  /**
   * Both maps have a track's `sid` as key. `chosen` tells whether the client wants to receive the
   * track, `unseen` whether it doesn't show it at the moment.
   */
  const chosen = new Map<string, boolean>();
  const unseen = new Map<string, boolean>();

  const connection = createConnection({
    claim,
    onEnded: (track) => published.delete(track),
    isWatching: ({ info }) => !unseen.get(info.sid),
    askForOffer: ({ audio, video }) =>
      send({ case: 'mediaSectionsRequirement', value: { numAudios: audio, numVideos: video } }),
    sendCandidate(candidate) {
      const candidateInit = JSON.stringify({ candidate, sdpMid: '0', sdpMLineIndex: 0 });
      send({ case: 'trickle', value: { candidateInit, target: SignalTarget.PUBLISHER } });
    },
    onOpen() {
      state = ParticipantInfo_State.ACTIVE;
      onChange();
    },
    onFailed: () => leave(DisconnectReason.MEDIA_FAILURE, LeaveRequest_Action.RECONNECT),
  });

  function claim({ kind, trackId }: Section): Track | undefined {
    const ofKind = [...announced].filter((track) => track.kind === kind);
    // Some browsers leave the track's own id out of their offer. Then the first track of the same
    // kind is taken.
    const track = ofKind.find(({ cid }) => cid === trackId) ?? ofKind[0];
    if (!track) return undefined;
    announced.delete(track);
    published.add(track);
    return track;
  }

  function answer({ sdp, id }: SessionDescription): void {
    connection.answer(sdp, (reply) =>
      send({ case: 'answer', value: { ...reply, type: 'answer', id } }),
    );
    onChange();
  }

  function addTrack(request: AddTrackRequest): void {
    if (!rights.canPublish) {
      const reason = RequestResponse_Reason.NOT_ALLOWED;
      send({
        case: 'requestResponse',
        value: { reason, request: { case: 'addTrack', value: request } },
      });
      return;
    }
    const track = createTrack(sid, request, connection.sendRtcp);
    (hasMedia ? announced : published).add(track);
    send({ case: 'trackPublished', value: { cid: request.cid, track: track.info } });
    if (!hasMedia) onChange();
  }

  /** Handles a request of the client. Requests that aren't listed here need no answer. */
  function take({ case: name, value }: SignalRequest['message']): void {
    switch (name) {
      case 'offer':
        answer(value);
        break;
      case 'addTrack':
        addTrack(value);
        break;
      case 'mute':
        for (const { info } of [...announced, ...published]) {
          if (info.sid === value.sid) info.muted = value.muted;
        }
        onChange();
        break;
      case 'subscription':
        for (const trackSid of value.trackSids) chosen.set(trackSid, value.subscribe);
        onChange();
        break;
      case 'trackSetting':
        for (const trackSid of value.trackSids) unseen.set(trackSid, value.disabled);
        break;
      case 'pingReq':
        send({ case: 'pongResp', value: { lastPingTimestamp: value.timestamp } });
        break;
      case 'leave':
        leave(DisconnectReason.CLIENT_INITIATED);
    }
  }

  function leave(reason: DisconnectReason, action = LeaveRequest_Action.DISCONNECT): void {
    send({ case: 'leave', value: { reason, action } });
    signalling.close();
  }

  signalling.listen(take, () => {
    state = ParticipantInfo_State.DISCONNECTED;
    published.clear();
    connection.close();
    ports.onGone();
  });

  return {
    sid,
    identity,
    send,
    answer,
    leave,
    cutOff: signalling.cutOff,
    tracks: () => [...published],

    describe: () =>
      new ParticipantInfo({
        sid,
        identity,
        state,
        joinedAtMs,
        joinedAt: joinedAtMs / 1000n,
        version: ++version,
        permission: rights,
        tracks: [...published].map(({ info }) => info),
      }),

    /** Passes on those of the others' tracks that the client wants and may receive. */
    show(tracks: Track[]): void {
      const wanted = tracks.filter(({ info }) => chosen.get(info.sid) ?? autoSubscribe);
      connection.carry(rights.canSubscribe ? wanted : []);
    },

    has: (others: Rights) =>
      rights.canPublish === others.canPublish && rights.canSubscribe === others.canSubscribe,

    setRights(next: Rights): void {
      rights = next;
      if (!rights.canPublish) {
        for (const { info } of [...announced, ...published]) {
          send({ case: 'trackUnpublished', value: { trackSid: info.sid } });
        }
        announced.clear();
        published.clear();
      }
      onChange();
    },
  };
}
