import type { Did } from '@/lib/did';
import { paymentError, paymentTrace } from '@/services/http/payment-trace';
import { b64ToHex } from './bytes';
import { forgetDevices } from './device-roster';
import { type PaymentFlow, postProto } from './post-proto';
import { resolveStoreForAccount } from './store-route';
import { wireDid } from './wire-did';

export * from './backup-calls';
export { type StoreDevice, storeListDevices, warmStoreDevices } from './device-roster';

/** The published record of a new device. Bytes are in base64. */
export interface DeviceRecord {
  deviceId: string;
  deviceIkPub: string;
  signedPrekey: { id: number; pub: string; sig: string };
  oneTimePrekeys: { id: number; pub: string }[];
  signerPub: string;
  devicecert: { deviceIkPub: string; deviceId: string; did: string; sigAcctIk: string };
  deviceLabel: string;
  formFactor: string;
  installTag: string;
}

export interface RegistrationBody {
  groth16Proof: string;
  publicSignals: {
    nonce: string;
    accountSeed: string;
    audHash: string;
    issHash: string;
    pubkeyHash: string;
    ephPkHi: string;
    ephPkLo: string;
    maxEpoch: string;
  };
  accountIkPub: string;
  firstDevice: DeviceRecord;
  /** These three fields name the payment for an identity that is created with a wallet. */
  chain?: string;
  txHash?: string;
  payer?: string;
}

export async function storeExists(did: Did) {
  const reply = await ask<{ exists: boolean; registeredAt: string }>(did, '/v1/users/exists', {
    address: wireDid(did),
  });
  return { exists: reply.exists === true, registeredAt: reply.registeredAt };
}

/**
 * Requests an identity's account key. `valid` is false for an unknown identity, whose key is empty,
 * and for a revoked one, which still has its key.
 */
export async function storeGetAccountIK(did: Did, payment?: PaymentFlow) {
  const { accountIkPub, valid } = await ask<{ accountIkPub: string; valid: boolean }>(
    did,
    '/v1/users/account-ik',
    { did: wireDid(did) },
    payment && { ...payment, did, chain: '', payer: '', txHashHex: '' },
  );
  return { accountIkPub: b64ToHex(accountIkPub ?? ''), valid: valid === true };
}

export const storeRegisterDID = (did: Did, body: RegistrationBody, payment?: PaymentFlow) => {
  const { chain = '', payer = '', txHash } = body;
  const txHashHex = txHash ? `0x${b64ToHex(txHash)}` : '';
  const flow = payment && { ...payment, did, chain, payer, txHashHex };
  return changeDevices<{ registeredAt: string }>(did, '/v1/did/register', body, flow);
};

// The following functions don't sign anything: their callers build and sign the body.

export const storeLogin = (did: Did, body: object) => changeDevices(did, '/v1/users/login', body);

export const storePublishDevice = (did: Did, body: object) =>
  changeDevices(did, '/v1/devices/publish', body);

export const storeRevokeDevice = (did: Did, body: object) =>
  changeDevices(did, '/v1/devices/revoke', body);

export const storeRevokeDID = (did: Did, body: object) =>
  changeDevices(did, '/v1/did/revoke', body);

/** Sends new one-time prekeys. In the answer, `opkTotal` is the number that the store has now. */
export const storeReplenishOPK = (did: Did, body: object) =>
  ask<{ opkTotal: number }>(did, '/v1/users/prekeys', body);

export const storeReplaceOPK = (did: Did, body: object) =>
  ask<{ opkTotal: number }>(did, '/v1/users/prekeys/replace', body);

export const storeRotateSPK = (did: Did, body: object) => ask(did, '/v1/users/signed-prekey', body);

async function ask<Reply extends object>(
  did: Did,
  path: string,
  body: object,
  payment?: PaymentFlow,
): Promise<Partial<Reply>> {
  const store = await resolveTraced(did, path, payment);
  return postProto<Reply>(store, path, body, undefined, undefined, payment);
}

/**
 * Sends a request that changes the identity's list of devices. The cached list is deleted before
 * and after it, so that nobody gets an outdated one.
 */
async function changeDevices<Reply extends object>(
  did: Did,
  path: string,
  body: object,
  payment?: PaymentFlow,
): Promise<Partial<Reply>> {
  const store = await resolveTraced(did, path, payment);
  forgetDevices(did);
  try {
    return await postProto<Reply>(store, path, body, undefined, undefined, payment);
  } finally {
    forgetDevices(did);
  }
}

async function resolveTraced(did: Did, path: string, payment?: PaymentFlow): Promise<string> {
  const trace = (outcome: string, fields: object) =>
    payment &&
    paymentTrace(payment.flowId, 'store.resolve', { ...payment, path, outcome, ...fields });
  try {
    const baseUrl = await resolveStoreForAccount(did);
    trace('resolved', { baseUrl });
    return baseUrl;
  } catch (error) {
    trace('error', paymentError(error));
    throw error;
  }
}
