import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { hasCode } from '@/lib/errors';
import * as crypto from '@/services/crypto';
import { parsePairGrant } from '@/services/crypto/pairing';
import { cloneSession } from '@/services/crypto/ratchet';
import { utf8Decode } from '@/services/crypto/utf8';
import { helloFromInit, initFromHello } from '@/services/relay/hello-params';
import { decodePairMessage, encodePairMessage } from '@/services/relay/pair-message';
import { sdkBundleToWire, wireBundleToSdk } from '@/services/relay/wire-bundle';
import { changeJson, type Decoder, refusesSomehow } from './damage-fixture';
import { decodeBundle, decodeMessage, encodeBundle, encodeMessage } from './relay-codec';

const id = new Uint8Array(16).fill(7);
const key = new Uint8Array(32).fill(8);

/**
 * The following constants describe a device that writes to this one, and the keys that this one
 * needs to decrypt its messages.
 */
const DID = `did:zq:${bytesToHex(id)}`;
const account = crypto.generateAccountIk();
const accountPub = bytesToHex(account.publicKey);
const signer = crypto.generateSignerKey();
const signerGrant = crypto.signGrant(account, bytesToHex(signer.publicKey), DID);
const own = crypto.generateDeviceKeys(1);
const ownCert = crypto.signDeviceCert(account, own, DID);
const { sk, initMessage } = crypto.x3dhInitiate(
  crypto.generateDeviceKeys(0),
  crypto.buildPreKeyBundle(own, ownCert),
);
const peerSession = crypto.initRatchet({ role: 'initiator', sk, peerDhPub: own.spk.publicKey });
const ownSession = crypto.initRatchet({ role: 'responder', sk, selfDh: own.spk });

const envelope = crypto.sealEnvelope(key, [cloneSession(peerSession)], signer, signerGrant);
const groupKey = crypto.sealGroupKeyDist(
  cloneSession(peerSession),
  { groupId: 'g', keyEpoch: 1, groupKey: key, issuedBy: DID },
  signer,
  signerGrant,
);
const { offer, pairEph } = crypto.createPairOffer(signer, own, 1_700_000_000_000);
const pairGrant = {
  ...{ did: DID, accountIkPub: accountPub, deviceCert: ownCert, grant: signerGrant },
  appData: '{}',
};
const { ciphertext, ref: mediaRef } = crypto.sealMedia(key);

/**
 * Functions that decrypt what others have sent, or read what was decrypted, each with valid input.
 */
export const sealedDecoders: Decoder[] = [
  {
    name: 'sealed envelopes',
    read(input) {
      const sealed = wireBundleToSdk(decodeBundle(input), own.deviceId);
      return crypto.openEnvelope(sealed, cloneSession(ownSession), accountPub);
    },
    good: [encodeBundle(sdkBundleToWire(envelope, [{ deviceId: hexToBytes(own.deviceId) }]))],
    refuses: refusesSomehow,
  },
  {
    name: 'handshakes',
    read: (input) => crypto.x3dhRespond(own, initFromHello(decodeMessage(input).helloParams ?? {})),
    good: [
      encodeMessage({
        ...{ messageContent: id, sender: id, receiver: id, timestamp: 0 },
        helloParams: helloFromInit(initMessage),
      }),
    ],
    refuses: refusesSomehow,
  },
  {
    name: 'group keys from a member',
    read(input) {
      const { header, ct } = crypto.ratchetEncrypt(cloneSession(peerSession), input);
      return crypto.openGroupKeyDist(cloneSession(ownSession), header, ct, accountPub);
    },
    good: [crypto.ratchetDecrypt(cloneSession(ownSession), groupKey.header, groupKey.ct)],
    refuses: refusesSomehow,
    change: changeJson,
  },
  {
    name: 'answers to a pairing code',
    read(input) {
      const message = decodePairMessage(input);
      return message && crypto.openPairGrant(message, pairEph, offer);
    },
    good: [encodePairMessage(crypto.sealPairGrant(pairGrant, offer))],
    refuses: refusesSomehow,
    change: changeJson,
  },
  {
    name: 'pairing grants',
    read: parsePairGrant,
    good: [utf8ToBytes(JSON.stringify(pairGrant))],
    refuses: (error) => hasCode(error, 'INVALID_INPUT'),
    change: changeJson,
  },
  {
    name: 'sealed boxes',
    read: (input) => crypto.openSealedBox(own.spk, input),
    good: [crypto.sealToBox(own.spk.publicKey, key)],
    refuses: refusesSomehow,
  },
  {
    name: 'keys of media',
    read(input) {
      const [ck, nonce] = [input.subarray(0, 32), input.subarray(32)];
      return crypto.openMedia(ciphertext, { ...mediaRef, ck, nonce });
    },
    good: [concatBytes(mediaRef.ck, mediaRef.nonce)],
    refuses: (error) => hasCode(error, 'MEDIA_DECRYPT_FAILED'),
  },
  {
    name: 'ids of meetings',
    read: (input) => crypto.decodeMeetingId(utf8Decode(input)),
    good: [utf8ToBytes('AAECAwQFBgcICQoLDA0ODw')],
    refuses: (error) => hasCode(error, 'INVALID_INPUT'),
  },
];
