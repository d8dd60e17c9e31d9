import type { Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import {
  generateAccountIk,
  generateEphemeralKey,
  generateRandomness,
  type KeyPair,
  wipeAccountIk,
} from '@/services/crypto';
import type * as Devices from '@/services/e2ee/device-session';
import { newPaymentFlowId, paymentError } from '@/services/http/payment-trace';
import { didFromAccountSeed, type OidcKind } from '@/services/identity/account-seed';
import { type BackupPorts, makeRecoverable } from '@/services/identity/backup/make-recoverable';
import type { SignChallenge } from '@/services/identity/backup/threshold-client';
import {
  type Credential,
  oidcCredential,
  oidcGateInput,
  walletCredential,
} from '@/services/identity/credential';
import type { createDeviceEnrollment } from '@/services/identity/device-enrollment';
import type { ProverResult, prove, WalletProverResult } from '@/services/identity/prover-client';
import { otherAccount } from '@/services/identity/reauth';
import { WALLET_MAX_EPOCH, walletLoginMessage } from '@/services/identity/wallet-login-message';
import { buildProveInput, type ZkMaterial } from '@/services/identity/zk-material';
import type * as Store from '@/services/store/account-calls';
import { b64ToHex, bytesToB64, hexToB64, toHex, utf8 } from '@/services/store/bytes';
import { buildRegisterBody, type FeePayment } from './register-body';
import { registerDIDIdempotent } from './register-did';
import { type PaymentFlow, traceOf } from './registration-trace';

/** With these errors, the store itself refuses the fee. The user can then try again at once. */
const FEE_REFUSALS = ['ERR_PAYMENT_NOT_CONFIRMED', 'ERR_PAYMENT_REPLAYED'];

export interface WalletRegistration extends FeePayment {
  /** Marks all log lines about this registration and its payment. */
  diagnosticId?: string;
  /** The address of the wallet: "0x" and 40 hexadecimal digits. */
  address: string;
  salt: string;
  web3SignChallenge?: SignChallenge;
}

export interface RegistrationResult {
  did: Did;
  accountSeed: string;
}

type OnProgress = (step: 'proving' | 'registering') => void;

type RegistrationPorts = BackupPorts &
  Pick<typeof Store, 'storeRegisterDID' | 'storeGetAccountIK'> &
  Pick<typeof Devices, 'saveDeviceSession' | 'keepRegistration'> &
  Pick<ReturnType<typeof createDeviceEnrollment>, 'buildFirstDevice'> & {
    prove: typeof prove;
    forgetReadGate(index: string): void;
    noteUnfinished(did?: Did): void;
    cacheRemarkPdk(accountIk: KeyPair, did: Did): Promise<void>;
  };

interface Attempt {
  credential: Credential;
  salt: string;
  proof: ProverResult | WalletProverResult;
  payment?: FeePayment;
  flow?: PaymentFlow;
  onProgress?: OnProgress | undefined;
}

/**
 * Creates identities. The backup is stored before the registration, and the phone saves its keys
 * last. So if the process stops anywhere, the next sign-in finds either the whole identity or none.
 */
export function createRegistration(ports: RegistrationPorts) {
  async function register({
    credential,
    salt,
    proof,
    payment = {},
    flow,
    onProgress,
  }: Attempt): Promise<RegistrationResult> {
    const trace = traceOf(flow);
    const { accountSeed } = proof.publicSignals;
    if (!accountSeed) throw new Error(`prover 未返回 account_seed${flow ? '（钱包）' : ''}`);
    const did = didFromAccountSeed(BigInt(accountSeed));
    // The user may have signed with another account of the wallet than the chosen one. The backup
    // would belong to the chosen account, and couldn't restore this identity.
    if (did !== credential.didFor(salt)) throw otherAccount(ports);

    trace('register.phase', { phase: 'device-bundle' });
    const accountIk = generateAccountIk();
    try {
      const { firstDevice, session } = await ports.buildFirstDevice(accountIk, did);
      ports.noteUnfinished(did);
      const { expectRecoverable, giveUpBackup } = await makeRecoverable(ports, {
        ...{ did, accountIk, salt, credential, flow },
      });

      const accountIkPub = bytesToB64(accountIk.publicKey);
      const body = buildRegisterBody(proof, { accountIkPub, firstDevice }, payment);
      onProgress?.('registering');
      trace('register.submit', { did, ...traceable(payment) });
      const ownKey = toHex(accountIk.publicKey);
      const registered = registerDIDIdempotent(ports, did, body, ownKey, expectRecoverable, flow);
      await registered.catch((error) => {
        // After any other error, the store may still register the identity.
        if (FEE_REFUSALS.some((code) => hasCode(error, code))) giveUpBackup();
        throw error;
      });
      ports.noteUnfinished();
      await expectRecoverable();
      ports.forgetReadGate(credential.index);

      trace('register.phase', { phase: 'session-save' });
      await ports.saveDeviceSession(session, { strict: true });
      await ports.keepRegistration(session.deviceId, body);
      await ports
        .cacheRemarkPdk(accountIk, did)
        .catch(logFailure('[zklogin] 账号数据密钥缓存失败:'));
      return { did, accountSeed };
    } finally {
      wipeAccountIk(accountIk);
    }
  }

  async function registerWallet(
    { address, salt, web3SignChallenge, ...payment }: WalletRegistration,
    flow: PaymentFlow,
    onProgress?: OnProgress,
  ): Promise<RegistrationResult> {
    const phase = (name: string) => traceOf(flow)('register.phase', { phase: name });

    phase('wallet-sign');
    onProgress?.('proving');
    if (!web3SignChallenge) throw new Error('缺钱包签名(web3SignChallenge)，无法生成钱包证明');
    const eph = generateEphemeralKey();
    const login = utf8(walletLoginMessage(eph.publicKey, WALLET_MAX_EPOCH));
    const signature = await web3SignChallenge(login);

    phase('prove');
    const proof = await ports.prove.proveWallet({
      signature: toHex(signature),
      ephPk: toHex(eph.publicKey),
      maxEpoch: WALLET_MAX_EPOCH,
      randomness: generateRandomness(),
      salt,
    });
    const credential = walletCredential({ address, web3SignChallenge });
    return register({ credential, salt, proof, payment, flow, onProgress });
  }

  return {
    /**
     * Creates an identity for a sign-in with Google or Apple. `iss` is only used if the token names
     * no issuer.
     */
    async registerWithZkProof(
      material: ZkMaterial,
      idToken: string,
      kind: OidcKind,
      iss: string,
      onProgress?: OnProgress,
    ): Promise<RegistrationResult> {
      onProgress?.('proving');
      const proof = await ports.prove.prove(buildProveInput(material, idToken, kind));
      const credential = oidcCredential(oidcGateInput(material, idToken, kind, iss));
      return register({ credential, salt: material.salt, proof, onProgress });
    },

    /**
     * Creates an identity for a wallet. The user has to sign twice: to create the identity, and to
     * store its backup.
     */
    async registerWalletWithProof(
      registration: WalletRegistration,
      onProgress?: OnProgress,
    ): Promise<RegistrationResult> {
      const { diagnosticId, chain = null, payer = null, txHash = null } = registration;
      const flow = {
        flowId: diagnosticId ?? newPaymentFlowId(),
        registrationId: newPaymentFlowId(),
      };
      const trace = traceOf(flow);
      trace('register.start', { chain, payer, txHash });
      try {
        const result = await registerWallet(registration, flow, onProgress);
        trace('register.result', { did: result.did, outcome: 'success' });
        return result;
      } catch (error) {
        trace('register.result', { outcome: 'error', ...paymentError(error) });
        throw error;
      }
    },
  };
}

const traceable = ({ chain, payer, txHash }: FeePayment) => ({
  chain: chain ?? null,
  payer: payer ?? null,
  txHash: txHash ? `0x${b64ToHex(hexToB64(txHash))}` : null,
  hasPaymentFields: Boolean(chain && txHash && payer),
});
