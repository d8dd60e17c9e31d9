import type { Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import {
  deriveContentKey,
  generateAccountIk,
  generateEphemeralKey,
  generateRandomness,
  generateWrapKey,
  type KeyPair,
  sealBackup,
  shamirSplit,
  wipeAccountIk,
} from '@/services/crypto';
import type * as Devices from '@/services/e2ee/device-session';
import { newPaymentFlowId, paymentError, paymentTrace } from '@/services/http/payment-trace';
import type * as Store from '@/services/store/account-calls';
import { b64ToHex, bytesToB64, hexToB64, toHex, utf8 } from '@/services/store/bytes';
import { didFromAccountSeed, type OidcKind } from './account-seed';
import {
  type Credential,
  type GatePorts,
  type OpenGate,
  oidcCredential,
  oidcGateInput,
  walletCredential,
} from './credential';
import type { createDeviceEnrollment } from './device-enrollment';
import type { ProverResult, prove, WalletProverResult } from './prover-client';
import { buildRegisterBody, type FeePayment, type RegisterBody } from './register-body';
import type * as Threshold from './threshold-client';
import type { resolveThresholdNodes } from './threshold-discovery';
import { WALLET_MAX_EPOCH, walletLoginMessage } from './wallet-login-message';
import { buildProveInput, type ZkMaterial } from './zk-material';

/** The store has looked at the payment and decided. */
const FINAL_CODES = ['ERR_PAYMENT_NOT_CONFIRMED', 'ERR_PAYMENT_REPLAYED'];

export interface WalletRegistration extends FeePayment {
  /** Under which the fee has been traced so far. */
  diagnosticId?: string;
  /** "0x" and 40 hex digits. */
  address: string;
  salt: string;
  web3SignChallenge?: Threshold.SignChallenge;
}

export interface RegistrationResult {
  did: Did;
  accountSeed: string;
}

type OnProgress = (step: 'proving' | 'registering') => void;

/** A registration that is paid for is traced, together with its payment. */
export type PaymentFlow = { flowId: string; registrationId: string };

type RegistrationPorts = GatePorts &
  Pick<typeof Threshold, 'postSharesOidc' | 'postSharesWeb3'> &
  Pick<
    typeof Store,
    'storeRegisterDID' | 'storeGetAccountIK' | 'storePutBackup' | 'storeDeleteBackup'
  > &
  Pick<typeof Devices, 'saveDeviceSession'> &
  Pick<ReturnType<typeof createDeviceEnrollment>, 'buildFirstDevice'> & {
    prove: typeof prove;
    THRESHOLD_NODES: readonly Threshold.ThresholdNode[];
    THRESHOLD_META: Threshold.ThresholdMeta;
    resolveThresholdNodes: typeof resolveThresholdNodes;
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
 * Makes identities. Each can be recovered before it is registered, and is registered before this
 * phone keeps its keys: whenever it stops, the next sign-in finds all of the identity or none.
 */
export function createRegistration(ports: RegistrationPorts) {
  async function register(attempt: Attempt): Promise<RegistrationResult> {
    const { credential, salt, proof, payment = {}, flow, onProgress } = attempt;
    const trace = traceOf(flow);
    const { accountSeed } = proof.publicSignals;
    if (!accountSeed) throw new Error(`prover 未返回 account_seed${flow ? '（钱包）' : ''}`);
    const did = didFromAccountSeed(BigInt(accountSeed));
    // A wallet may have signed with another account, whose identity this backup wouldn't lead to.
    if (did !== credential.didFor(salt)) throw new Error('该登录方式当前对应另一个账号');

    trace('register.phase', { phase: 'device-bundle' });
    const accountIk = generateAccountIk();
    try {
      const { firstDevice, session } = await ports.buildFirstDevice(accountIk, did);
      await makeRecoverable(accountIk, did, attempt);

      const accountIkPub = bytesToB64(accountIk.publicKey);
      const body = buildRegisterBody(proof, { accountIkPub, firstDevice }, payment);
      onProgress?.('registering');
      trace('register.submit', { did, ...traceable(payment) });
      await registerDIDIdempotent(did, body, toHex(accountIk.publicKey), flow);

      trace('register.phase', { phase: 'session-save' });
      await ports.saveDeviceSession(session, { strict: true });
      await ports
        .cacheRemarkPdk(accountIk, did)
        .catch(logFailure('[zklogin] 账号数据密钥缓存失败:'));
      return { did, accountSeed };
    } finally {
      wipeAccountIk(accountIk);
    }
  }

  async function makeRecoverable(
    accountIk: KeyPair,
    did: Did,
    { credential, salt, flow }: Attempt,
  ): Promise<void> {
    const phase = (name: string) => traceOf(flow)('register.phase', { phase: name });
    const { THRESHOLD_NODES, THRESHOLD_META: meta } = ports;

    phase('threshold-discovery');
    const nodes = await ports.resolveThresholdNodes(THRESHOLD_NODES);
    if (nodes.length === 0) {
      throw new Error(`未配置门限网络${flow ? '或缺钱包签名' : ''}，无法完成可恢复注册`);
    }
    const wrapKey = generateWrapKey();
    const { encBlob, encSalt } = sealBackup(accountIk, salt, deriveContentKey(wrapKey, ''));
    const shares = shamirSplit(wrapKey, meta.k, meta.n);

    phase('backup-sign');
    const open = await credential.openGate('write');
    const request = { index: credential.index, gating: open.gating };
    const storeFailed = failWith('加密备份写入 store 失败（②enc_blob→store），注册已中止可重试：');

    phase('threshold-backup');
    // What is left of a revoked identity would no longer open once a single node has a new share,
    // and then ask for a password that nobody has set.
    await ports.storeDeleteBackup(request).catch(storeFailed);
    await postShares(open, { nodes, shares, meta }).catch(
      failWith('门限备份失败（①分片→门限），注册已中止可重试：'),
    );

    phase('store-backup');
    const blobs = { encBlob: hexToB64(encBlob), encSalt: hexToB64(encSalt) };
    await ports.storePutBackup(did, { ...request, blobs }).catch(storeFailed);
  }

  const postShares = (
    open: OpenGate,
    posting: Omit<Parameters<typeof ports.postSharesOidc>[0], 'gate'>,
  ): Promise<void> =>
    open.kind === 'oidc'
      ? ports.postSharesOidc({ ...posting, gate: open.gate })
      : ports.postSharesWeb3({ ...posting, gate: open.gate });

  /** A failure may hide that the store has registered the identity: then it has our key. */
  async function registerDIDIdempotent(
    did: Did,
    body: RegisterBody,
    accountIkPub: string,
    flow?: PaymentFlow,
  ): Promise<void> {
    const trace = traceOf(flow);
    try {
      const { registeredAt } = await ports.storeRegisterDID(did, body, flow);
      trace('register.accepted', { did, via: 'register-response', registeredAt });
    } catch (error) {
      if (FINAL_CODES.some((code) => hasCode(error, code))) {
        trace('register.rejected', paymentError(error));
        throw error;
      }
      trace('register.recheck', { did, phase: 'start', ...paymentError(error) });
      const account = await ports.storeGetAccountIK(did, flow).catch((unanswered) => {
        trace('register.recheck', { did, phase: 'error', ...paymentError(unanswered) });
      });
      const valid = account?.valid === true;
      const ikMatch = account?.accountIkPub === accountIkPub;
      trace('register.recheck', { did, phase: 'result', found: Boolean(account), valid, ikMatch });
      if (!valid || !ikMatch) throw error;
      trace('register.accepted', { did, via: 'account-ik-recheck' });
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
    const credential = walletCredential({ address, web3SignChallenge }, ports);
    return register({ credential, salt, proof, payment, flow, onProgress });
  }

  return {
    /** `iss` counts when the token names no issuer. */
    async registerWithZkProof(
      material: ZkMaterial,
      idToken: string,
      kind: OidcKind,
      iss: string,
      onProgress?: OnProgress,
    ): Promise<RegistrationResult> {
      onProgress?.('proving');
      const proof = await ports.prove.prove(buildProveInput(material, idToken, kind));
      const credential = oidcCredential(oidcGateInput(material, idToken, kind, iss), ports);
      return register({ credential, salt: material.salt, proof, onProgress });
    },

    /** Asks the wallet for two signatures. */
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

const traceOf = (flow?: PaymentFlow) => (stage: string, fields: object) => {
  if (!flow) return;
  const { flowId, registrationId } = flow;
  paymentTrace(flowId, stage, { registrationId, ...fields });
};

const traceable = ({ chain, payer, txHash }: FeePayment) => ({
  chain: chain ?? null,
  payer: payer ?? null,
  txHash: txHash ? `0x${b64ToHex(hexToB64(txHash))}` : null,
  hasPaymentFields: Boolean(chain && txHash && payer),
});

const failWith = (text: string) => (error: unknown) => {
  throw new Error(text + (error instanceof Error ? error.message : error));
};
