import { EventEmitter, once } from 'node:events';
import {
  DisconnectReason,
  Encryption_Type,
  type JoinResponse,
  LeaveRequest_Action,
  type ParticipantInfo,
  ParticipantInfo_State,
  type TrackInfo,
  TrackSource,
  TrackType,
} from '@livekit/protocol';
import { pause } from '@/lib/wait';
import { createReconnectPolicy } from '@/platform/calls/reconnect-policy';
import type {
  SfuLocalParticipant,
  SfuLocalPublication,
  SfuLocalTrack,
  SfuParticipant,
  SfuRemotePublication,
  SfuRoom,
  SfuRoomEvents,
} from '../sfu-media.types';
import { openSignalling, type RoomMessage, type Signalling } from './signalling';
import { createPerson, describeTrack, qualityName, rightsOf, type Writable } from './silent-people';
import { createSilentTrack, pauseSilentDevice } from './silent-track';

/**
 * A room without sound or pictures, for the app in Node. It has all participants and their
 * tracks. The server counts a device as present as long as its socket is open.
 *
 *   connecting ─ join ─→ connected ─ socket lost ─→ reconnecting ─ join ─→ connected
 *                            └── left, removed, or the last attempt failed ──→ disconnected
 */
export function createSilentRoom(ticketName: string): SfuRoom {
  const emitter = new EventEmitter().setMaxListeners(0);
  const emit = <Name extends keyof SfuRoomEvents>(name: Name, ...values: SfuRoomEvents[Name]) =>
    emitter.emit(name, ...values);

  const people = new Map<string, SfuParticipant>();
  /**
   * The participants' identities. The keys are their session ids ("sid"), which change when they
   * rejoin. Some of the server's messages contain only the session id.
   */
  const identities = new Map<string, string>();
  /** Local tracks that the server hasn't confirmed yet. The keys are the tracks' local ids. */
  const waiting = new Map<string, { resolve(info: TrackInfo): void; reject(error: Error): void }>();
  const me = createMe();
  /** Settles when the tracks are in the room again after a lost connection. */
  let republished = Promise.resolve();

  let name = '';
  let state = 'disconnected';
  let isEncrypted = false;
  let autoSubscribe = true;
  let access = { url: '', token: '' };
  let signalling: Signalling | undefined;
  /** The number of the current connection. Messages of an earlier one are ignored. */
  let connection = 0;

  function setState(next: string): void {
    if (state === next) return;
    state = next;
    emit('connectionStateChanged', next);
  }

  /** Resolves when the server has let this device into the room. */
  async function enter(): Promise<void> {
    connection += 1;
    const own = connection;
    let joined: (() => void) | undefined;
    let refused: ((error: Error) => void) | undefined;
    const join = new Promise<void>((resolve, reject) => {
      joined = resolve;
      refused = reject;
    });
    join.catch(() => {});

    const opened = await openSignalling(access.url, access.token, {
      message(message) {
        if (own !== connection) return;
        take(message);
        if (message.case === 'join') joined?.();
      },
      closed() {
        refused?.(new Error('the room closed the connection'));
        if (own === connection && state === 'connected') void comeBack();
      },
    });
    if (own !== connection) {
      opened.close();
      throw new Error('left while connecting');
    }
    signalling = opened;
    await join;
  }

  async function comeBack(): Promise<void> {
    setState('reconnecting');
    emit('reconnecting');
    for (const { reject } of waiting.values()) reject(new Error('the connection was lost'));
    const policy = createReconnectPolicy();
    for (let retryCount = 0; ; retryCount += 1) {
      const pauseMs = policy.nextRetryDelayInMs({ retryCount });
      if (pauseMs === null) break;
      await pause(pauseMs);
      if (state !== 'reconnecting') return;
      const isBack = await enter().then(
        () => true,
        () => false,
      );
      if (state !== 'reconnecting') return;
      if (!isBack) continue;
      republished = publishAgain();
      setState('connected');
      return;
    }
    end(DisconnectReason.SIGNAL_CLOSE);
  }

  async function publishAgain(): Promise<void> {
    const publications = [...me.trackPublications.values()];
    me.trackPublications.clear();
    for (const { track, source } of publications) {
      if (!track) continue;
      // As in rooms with real sound, microphones and cameras restart after a lost connection, unless
      // they are muted. If the connection is lost again, the room forgets them.
      if (!track.isMuted) await track.restartTrack({});
      await announce(track, source).catch(() => {});
    }
  }

  function end(reason: DisconnectReason): void {
    if (state === 'disconnected') return;
    connection += 1;
    signalling?.close();
    signalling = undefined;
    for (const { reject } of waiting.values()) reject(new Error('the room has ended'));
    waiting.clear();
    for (const { track } of me.trackPublications.values()) track?.stop();
    me.trackPublications.clear();
    for (const identity of [...people.keys()]) remove(identity);
    setState('disconnected');
    emit('disconnected', reason);
  }

  function take({ case: kind, value }: RoomMessage): void {
    switch (kind) {
      case 'join':
        takeJoin(value);
        break;
      case 'update':
        for (const info of value.participants) takePerson(info);
        break;
      case 'trackPublished':
        if (value.track) waiting.get(value.cid)?.resolve(value.track);
        break;
      case 'requestResponse':
        if (value.request.case === 'addTrack') {
          waiting.get(value.request.value.cid)?.reject(new Error('not allowed to publish'));
        }
        break;
      case 'trackUnpublished': {
        const publication = me.trackPublications.get(value.trackSid);
        if (!publication) break;
        me.trackPublications.delete(value.trackSid);
        publication.track?.stop();
        emit('localTrackUnpublished', publication, me);
        break;
      }
      case 'connectionQuality':
        for (const { participantSid, quality } of value.updates) {
          const person = personOf(participantSid);
          if (!person || person.connectionQuality === qualityName(quality)) continue;
          person.connectionQuality = qualityName(quality);
          emit('connectionQualityChanged', person.connectionQuality, person);
        }
        break;
      case 'refreshToken':
        access = { ...access, token: value };
        break;
      case 'leave':
        // Only this action ends the connection for good. After any other, the server closes the
        // socket, and the room reconnects.
        if (value.action === LeaveRequest_Action.DISCONNECT) end(value.reason);
    }
  }

  function personOf(sid: string): Writable<SfuParticipant> | typeof me | undefined {
    const identity = identities.get(sid) ?? '';
    return identity === me.identity ? me : people.get(identity);
  }

  function takeJoin({ room, participant, otherParticipants }: JoinResponse): void {
    name = room?.name ?? '';
    me.identity = ticketName;
    if (participant) takeSelf(participant);
    for (const info of otherParticipants) takePerson(info);
    const present = new Set(otherParticipants.map(({ identity }) => identity));
    for (const identity of [...people.keys()]) if (!present.has(identity)) remove(identity);
  }

  function takePerson(info: ParticipantInfo): void {
    if (info.identity === me.identity) {
      takeSelf(info);
      return;
    }
    if (info.state === ParticipantInfo_State.DISCONNECTED) {
      // A participant who has rejoined has a new session id. The late report that the old session
      // has ended must not remove them.
      if (identities.get(info.sid) === info.identity) remove(info.identity);
      return;
    }
    for (const [sid, identity] of identities) {
      if (identity === info.identity && sid !== info.sid) remove(identity);
    }
    identities.set(info.sid, info.identity);
    const known = people.get(info.identity);
    const person = known ?? createPerson<SfuRemotePublication>(info.identity);
    Object.assign(person, { permissions: rightsOf(info) });
    people.set(info.identity, person);
    if (!known) emit('participantConnected', person);
    takeTracks(person, info.tracks);
  }

  function takeSelf(info: ParticipantInfo): void {
    identities.set(info.sid, me.identity);
    takeOwnRights(info);
  }

  function takeOwnRights(info: ParticipantInfo): void {
    const before = me.permissions;
    me.permissions = rightsOf(info);
    if (JSON.stringify(before) === JSON.stringify(me.permissions)) return;
    emit('participantPermissionsChanged', before, me);
    for (const person of people.values()) {
      for (const publication of person.trackPublications.values()) receive(publication, person);
    }
  }

  function takeTracks(person: SfuParticipant, tracks: TrackInfo[]): void {
    for (const publication of [...person.trackPublications.values()]) {
      if (!tracks.some(({ sid }) => sid === publication.trackSid)) drop(publication, person);
    }
    for (const info of tracks) {
      const known = person.trackPublications.get(info.sid) as
        | Writable<SfuRemotePublication>
        | undefined;
      if (!known) {
        const publication = createRemotePublication(info, person);
        person.trackPublications.set(info.sid, publication);
        emit('trackPublished', publication, person);
        receive(publication, person);
      } else if (known.isMuted !== info.muted) {
        known.isMuted = info.muted;
        emit(info.muted ? 'trackMuted' : 'trackUnmuted', known, person);
      }
    }
  }

  function createRemotePublication(info: TrackInfo, person: SfuParticipant): SfuRemotePublication {
    let isWanted = autoSubscribe;
    const publication: Writable<SfuRemotePublication> = {
      ...describeTrack(info),
      get isSubscribed() {
        return isWanted;
      },
      setSubscribed(subscribed) {
        isWanted = subscribed;
        receive(publication, person);
      },
      setVideoQuality() {},
    };
    return publication;
  }

  /**
   * Starts or stops receiving a track, according to what this device wants and is allowed to
   * receive.
   */
  function receive(publication: Writable<SfuRemotePublication>, person: SfuParticipant): void {
    const isDue = publication.isSubscribed && me.permissions?.canSubscribe === true;
    const { track } = publication;
    if (isDue === (track !== undefined)) return;
    if (track) {
      publication.track = undefined;
      emit('trackUnsubscribed', track, publication, person);
    } else {
      const kind = publication.kind === 'audio' ? 'audio' : 'video';
      const received = createSilentTrack(kind, publication.trackSid);
      publication.track = received;
      emit('trackSubscribed', received, publication, person);
    }
  }

  function drop(publication: SfuRemotePublication, person: SfuParticipant): void {
    person.trackPublications.delete(publication.trackSid);
    if (publication.track) emit('trackUnsubscribed', publication.track, publication, person);
    emit('trackUnpublished', publication, person);
  }

  function remove(identity: string): void {
    const person = people.get(identity);
    for (const [sid, known] of identities) if (known === identity) identities.delete(sid);
    if (!person) return;
    people.delete(identity);
    for (const publication of [...person.trackPublications.values()]) drop(publication, person);
    emit('participantDisconnected', person);
  }

  function createMe() {
    const person = createPerson<SfuLocalPublication>('');
    return Object.assign(person, {
      async publishTrack(track: SfuLocalTrack, { source }: { source: string }) {
        await republished;
        if (!publicationOf(track)) await announce(track, source);
      },
    }) satisfies SfuLocalParticipant;
  }

  const publicationOf = (track: SfuLocalTrack): Writable<SfuLocalPublication> | undefined =>
    [...me.trackPublications.values()].find((publication) => publication.track === track);

  async function mute(track: SfuLocalTrack): Promise<void> {
    if (track.isMuted) return;
    Object.assign(track, { isMuted: true });
    track.mediaStreamTrack.enabled = false;
    // A camera that is turned off stops recording. A muted microphone keeps running.
    if (track.kind === 'video') pauseSilentDevice(track);
    tellMuted(track, true);
  }

  async function unmute(track: SfuLocalTrack): Promise<void> {
    if (!track.isMuted) return;
    track.mediaStreamTrack.enabled = true;
    if (track.kind === 'video') await track.restartTrack({});
    Object.assign(track, { isMuted: false });
    tellMuted(track, false);
  }

  function tellMuted(track: SfuLocalTrack, isMuted: boolean): void {
    const publication = publicationOf(track);
    if (!publication) return;
    publication.isMuted = isMuted;
    signalling?.send({ case: 'mute', value: { sid: publication.trackSid, muted: isMuted } });
    emit(isMuted ? 'trackMuted' : 'trackUnmuted', publication, me);
  }

  async function announce(track: SfuLocalTrack, source: string): Promise<void> {
    // While the room is reconnecting, a new track has to wait, as in a room with sound and
    // pictures.
    while (state !== 'connected') await once(emitter, 'connectionStateChanged');
    const cid = crypto.randomUUID();
    const taken = new Promise<TrackInfo>((resolve, reject) => {
      waiting.set(cid, { resolve, reject });
    });
    const isAudio = kindOf(source) === 'audio';
    signalling?.send({
      case: 'addTrack',
      value: {
        cid,
        muted: track.isMuted,
        type: isAudio ? TrackType.AUDIO : TrackType.VIDEO,
        source: isAudio ? TrackSource.MICROPHONE : TrackSource.CAMERA,
        encryption: isEncrypted ? Encryption_Type.GCM : Encryption_Type.NONE,
      },
    });
    const info = await taken.finally(() => waiting.delete(cid));
    const publication = { ...describeTrack(info), track };
    Object.assign(track, { sid: info.sid });
    track.mute = () => mute(track);
    track.unmute = () => unmute(track);
    me.trackPublications.set(info.sid, publication);
    emit('localTrackPublished', publication, me);
  }

  return {
    get name() {
      return name;
    },
    get state() {
      return state;
    },
    metadata: undefined,
    localParticipant: me,
    remoteParticipants: people,

    async setE2EEEnabled(enabled) {
      isEncrypted = enabled;
    },

    async connect(url, token, options = {}) {
      access = { url, token };
      autoSubscribe = options.autoSubscribe ?? true;
      setState('connecting');
      try {
        await enter();
      } catch (error) {
        connection += 1;
        signalling?.close();
        setState('disconnected');
        throw error;
      }
      setState('connected');
      emit('signalConnected');
      emit('connected');
    },

    async disconnect() {
      signalling?.send({ case: 'leave', value: {} });
      end(DisconnectReason.CLIENT_INITIATED);
    },

    on: (event, listener) => emitter.on(event, listener),
    off: (event, listener) => emitter.off(event, listener),
    removeAllListeners: () => emitter.removeAllListeners(),
  };
}

const kindOf = (source: string) => (source === 'camera' ? 'video' : 'audio');
