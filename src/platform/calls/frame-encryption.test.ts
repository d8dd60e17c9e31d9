import type { RTCFrameCryptor } from '@livekit/react-native-webrtc';
import { expect, test } from 'vitest';
import { createFrameEncryption } from './frame-encryption';

const ME = 'did:zq:me';
const PEER = 'did:zq:peer';

/**
 * Replaces the phone's native encryption with functions that only note in `asked` what they were
 * told to do. `fire` triggers an event of the call's room.
 */
function setUp() {
  const asked: string[] = [];
  const native = { isBroken: false };
  const note = async (text: string) => void asked.push(text);
  const createCryptor = (side: string) => (participantId: string) => {
    asked.push(`${side} of ${participantId}`);
    return {
      participantId,
      setKeyIndex: (index: number) => note(`${side} key ${index}`),
      async setEnabled(enabled: boolean) {
        if (native.isBroken) throw new Error('broken');
        await note(`${side} enabled ${enabled}`);
      },
      dispose: () => note(`${side} gone`),
    } as unknown as RTCFrameCryptor;
  };
  const encryption = createFrameEncryption({
    createDefaultKeyProvider: ({ sharedKey, discardFrameWhenCryptorNotReady }) => {
      expect({ sharedKey, discardFrameWhenCryptorNotReady }).toEqual({
        sharedKey: false,
        discardFrameWhenCryptorNotReady: true,
      });
      return {
        setKey: (identity: string, _key: Uint8Array, index: number) =>
          note(`key ${index} for ${identity}`),
        dispose: () => note('keys gone'),
      } as never;
    },
    createFrameCryptorForRtpSender: createCryptor('sender') as never,
    createFrameCryptorForRtpReceiver: createCryptor('receiver') as never,
  });

  const listeners = new Map<string, (...values: unknown[]) => void>();
  const on = (event: string, listener: (...values: unknown[]) => void) => {
    listeners.set(event, listener);
    return { on };
  };
  const emit = (event: string, { code }: { code: string }) => note(`${event} ${code}`);
  encryption.manager.setup({ on, emit, localParticipant: { identity: ME, on } } as never);

  return {
    encryption,
    native,
    fire: (event: string, ...values: unknown[]) => listeners.get(event)?.(...values),
    /** The native encryption's functions that were called since the previous `asked()`. */
    asked: () => asked.splice(0),
  };
}

test('a sender is encrypted as soon as there is one, and follows each new key', async () => {
  const { encryption, fire, asked } = setUp();
  const key = new Uint8Array(32);
  await encryption.setKey(ME, key, 19);
  expect(asked()).toEqual([`key 3 for ${ME}`]);

  const track = {};
  fire('localSenderCreated', {}, track);
  expect(asked()).toEqual([`sender of ${ME}`, 'sender key 3', 'sender enabled true']);

  await encryption.setKey(PEER, key, 20);
  await encryption.setKey(ME, key, 20);
  expect(asked()).toEqual([`key 4 for ${PEER}`, `key 4 for ${ME}`, 'sender key 4']);

  fire('trackSubscribed', {}, {}, { identity: PEER });
  expect(asked()).toEqual([`receiver of ${PEER}`, 'receiver key 4', 'receiver enabled true']);
  fire('localTrackUnpublished', { track });
  expect(asked()).toEqual(['sender gone']);
  encryption.dispose();
  expect(asked()).toEqual(['receiver gone', 'keys gone']);
});

test('if the encryption does not start, the user learns that nobody hears them', async () => {
  const { native, fire, asked } = setUp();
  native.isBroken = true;
  fire('localSenderCreated', {}, {});
  await new Promise((resolve) => setTimeout(resolve));
  expect(asked()).toContain('encryptionError ERR_NOT_ENCRYPTED');
});
