import { bodyOf, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { OidcKind } from './account-seed';
import {
  type Credential,
  oidcCredential,
  oidcGateInput,
  type Wallet,
  walletCredential,
} from './credential';
import type { ZkMaterial } from './zk-material';

/**
 * A new sign-in. It is required for changes to the identity, because somebody else may be holding
 * the unlocked phone.
 */
export type ReauthCredential =
  | { kind: 'oidc'; jwt: string; oidcKind: OidcKind; iss: string; material: ZkMaterial }
  | ({ kind: 'wallet' } & Wallet);

export const credentialOf = (reauth: ReauthCredential): Credential =>
  reauth.kind === 'oidc' ? oidcCredential(gateInputOf(reauth)) : walletCredential(reauth);

export const gateInputOf = ({
  material,
  jwt,
  oidcKind,
  iss,
}: ReauthCredential & { kind: 'oidc' }) => oidcGateInput(material, jwt, oidcKind, iss);

/**
 * Whether the backup with this salt belongs to `did`. The user may have created another identity
 * with the same sign-in since.
 */
export const isBackupOf = (did: Did, credential: Credential, salt: string): boolean =>
  bodyOf(credential.didFor(salt)) === bodyOf(did);

export const otherAccount = ({ t }: { t(text: string): string }) =>
  new CodedError('ERR_OTHER_ACCOUNT', t('你选择的账号不属于此身份'));
