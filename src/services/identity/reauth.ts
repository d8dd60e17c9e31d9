import { bodyOf, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { OidcKind } from './account-seed';
import {
  type Credential,
  type GatePorts,
  oidcCredential,
  oidcGateInput,
  type Wallet,
  walletCredential,
} from './credential';
import type { ZkMaterial } from './zk-material';

/** A fresh sign-in: whoever merely holds the phone can't touch the identity itself. */
export type ReauthCredential =
  | { kind: 'oidc'; jwt: string; oidcKind: OidcKind; iss: string; material: ZkMaterial }
  | ({ kind: 'wallet' } & Wallet);

export const credentialOf = (reauth: ReauthCredential, ports: GatePorts): Credential =>
  reauth.kind === 'oidc'
    ? oidcCredential(gateInputOf(reauth), ports)
    : walletCredential(reauth, ports);

export const gateInputOf = ({
  material,
  jwt,
  oidcKind,
  iss,
}: ReauthCredential & { kind: 'oidc' }) => oidcGateInput(material, jwt, oidcKind, iss);

/** One credential has one backup: that of the identity that was made with it last. */
export const isBackupOf = (did: Did, credential: Credential, salt: string): boolean =>
  bodyOf(credential.didFor(salt)) === bodyOf(did);

export const otherAccount = ({ t }: { t(text: string): string }) =>
  new CodedError('ERR_OTHER_ACCOUNT', t('该登录方式当前对应另一个账号'));
