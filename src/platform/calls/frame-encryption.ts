import type {
  RTCFrameCryptor,
  RTCFrameCryptorFactory,
  RTCRtpReceiver,
  RTCRtpSender,
} from '@livekit/react-native-webrtc';
import type * as LiveKit from 'livekit-client';
import { CodedError, logFailure, messageOf } from '@/lib/errors';
import { NOT_ENCRYPTED } from './sfu-media.names';
import type { SfuKeyProvider } from './sfu-media.types';

/**
 * The number of keys that are kept for each participant. Phones and browsers need the same number,
 * because each frame names its key by the position in this ring. A higher position crashes the
 * native code.
 */
const KEY_RING_SIZE = 16;

type Manager = Extract<LiveKit.E2EEOptions, { e2eeManager: unknown }>['e2eeManager'];
type Factory = Pick<
  typeof RTCFrameCryptorFactory,
  'createDefaultKeyProvider' | 'createFrameCryptorForRtpSender' | 'createFrameCryptorForRtpReceiver'
>;

export type FrameEncryption = ReturnType<typeof createFrameEncryption>;

/**
 * Encrypts what a phone sends and decrypts what it receives, in native code. The media library's
 * own manager isn't used: it begins only after a track is published, and keeps a sender's old key.
 */
export function createFrameEncryption(factory: Factory) {
  const keys = factory.createDefaultKeyProvider({
    sharedKey: false,
    ratchetSalt: 'LKFrameEncryptionKey',
    ratchetWindowSize: 0,
    keyRingSize: KEY_RING_SIZE,
    // Some servers fill gaps with frames of their own, which can't be decrypted. With a limit, a few
    // of them would end the decryption.
    failureTolerance: -1,
    // If no key is ready, a frame is dropped instead of being sent unencrypted.
    discardFrameWhenCryptorNotReady: true,
  });
  /** For each participant's identity, the position of their newest key in the key ring. */
  const places = new Map<string, number>();
  const senders = new Map<LiveKit.LocalTrack, RTCFrameCryptor>();
  const receivers = new Map<LiveKit.RemoteTrack, RTCFrameCryptor>();
  const listeners = new Map<string, Set<(...values: never[]) => void>>();
  let room: LiveKit.Room | undefined;

  const start = (cryptor: RTCFrameCryptor): Promise<unknown> =>
    Promise.all([
      cryptor.setKeyIndex(places.get(cryptor.participantId) ?? 0),
      cryptor.setEnabled(true),
    ]);

  function end<Track>(cryptors: Map<Track, RTCFrameCryptor>, track: Track): void {
    cryptors.get(track)?.dispose().catch(logFailure('[livekit] 帧加密释放失败:'));
    cryptors.delete(track);
  }

  /**
   * Encrypts what a sender transmits. This has to run before the connection's offer is sent,
   * because the first frame follows it. If this throws, the track isn't published.
   */
  function encrypt(sender: RTCRtpSender, track: LiveKit.LocalTrack): void {
    end(senders, track);
    const identity = room?.localParticipant.identity ?? '';
    const cryptor = factory.createFrameCryptorForRtpSender(identity, sender, 0, keys);
    senders.set(track, cryptor);
    start(cryptor).catch((error) => {
      // The native code then drops all frames. The user has to know that nobody hears them.
      room?.emit('encryptionError', new CodedError(NOT_ENCRYPTED, messageOf(error)));
    });
  }

  function decrypt(track: LiveKit.RemoteTrack, identity: string): void {
    end(receivers, track);
    const receiver = track.receiver as unknown as RTCRtpReceiver;
    const cryptor = factory.createFrameCryptorForRtpReceiver(identity, receiver, 0, keys);
    receivers.set(track, cryptor);
    start(cryptor).catch(logFailure('[livekit] decryption not started:'));
  }

  const manager: Manager = {
    isEnabled: true,
    // The app sends no data channel messages, only sound and pictures.
    isDataChannelEncryptionEnabled: false,
    encryptData: () => Promise.reject(new Error('no data is sent')),
    handleEncryptedData: () => Promise.reject(new Error('no data is received')),
    setupEngine() {},
    // The server chooses these bytes. Native code may let frames that end with them pass
    // without decrypting them, and the server could speak as another member.
    setSifTrailer() {},

    setup(newRoom) {
      room = newRoom as LiveKit.Room;
      room.localParticipant
        .on('localSenderCreated', (sender, track) =>
          encrypt(sender as unknown as RTCRtpSender, track as LiveKit.LocalTrack),
        )
        .on('localTrackUnpublished', ({ track }) => track && end(senders, track));
      room
        .on('trackSubscribed', (track, _publication, { identity }) => decrypt(track, identity))
        .on('trackUnsubscribed', (track) => end(receivers, track));
    },

    setLocalParticipantCryptorEnabled: tellRoom,
    setParticipantCryptorEnabled: tellRoom,

    on(event, listener) {
      listeners.set(event, (listeners.get(event) ?? new Set()).add(listener));
      return manager;
    },
    off(event, listener) {
      listeners.get(event)?.delete(listener);
      return manager;
    },
  };

  /**
   * Tells the room that encryption was switched on or off. The room remembers that, and tells the
   * app.
   */
  function tellRoom(isEnabled: boolean): void {
    const told = listeners.get('participantEncryptionStatusChanged') as
      | Set<LiveKit.E2EEManagerCallbacks['participantEncryptionStatusChanged']>
      | undefined;
    for (const listener of told ?? []) if (room) listener(isEnabled, room.localParticipant);
  }

  return {
    manager,

    async setKey(identity, key, keyIndex) {
      const place = keyIndex % KEY_RING_SIZE;
      await keys.setKey(identity, key, place);
      places.set(identity, place);
      const own = [...senders.values()].filter(({ participantId }) => participantId === identity);
      await Promise.all(own.map((cryptor) => cryptor.setKeyIndex(place)));
    },

    dispose() {
      for (const track of [...senders.keys()]) end(senders, track);
      for (const track of [...receivers.keys()]) end(receivers, track);
      keys.dispose().catch(logFailure('[livekit] 密钥释放失败:'));
    },
  } satisfies SfuKeyProvider & { manager: Manager };
}
