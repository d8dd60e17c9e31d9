import type { Did } from '@/lib/did';
import type { AccountEntry } from '@/services/account/account-list';
import { isAlreadyRegistered } from '@/services/auth/already-registered';
import { refreshDeviceActive, saveDeviceSession } from '@/services/e2ee/device-session';
import { rekeyBackup, revokeDevice, revokeDid } from '@/services/identity';
import { login, revokeIdentityAndSwitch } from '@/state/chats';
import { identityContext } from '@/state/identity';
import { hydrateTwoFactor, isTwoFactorEnabled, setTwoFactorEnabled } from '@/state/two-factor';
import { type Method, signIn } from './sign-in.ts';
import { wake } from './wake.ts';

// These commands do what the screens do with identities, from the first tap to the end.

export async function create(method: Method, address?: string): Promise<Did> {
  const { account, recover, register } = await signIn(method, address);
  const found = await recover();
  if (isAlreadyRegistered(found)) throw new Error('This sign-in has an identity already');
  if (found) throw new Error(`The user would be asked about an older identity: ${found}`);
  const made = await register();
  return enter({ ...account, ...made });
}

/** Recovers an identity. Returns null if there is none or if it was revoked. */
export async function recover(
  method: Method,
  address?: string,
  password?: string,
): Promise<Did | null> {
  const { account, recover } = await signIn(method, address);
  const found = await recover(password);
  if (!isAlreadyRegistered(found)) return null;
  await saveDeviceSession(found.session);
  await setTwoFactorEnabled(found.did, Boolean(password));
  return enter({ ...account, did: found.did });
}

async function enter(entry: AccountEntry): Promise<Did> {
  const { method, did, owner, walletId, creationChain } = entry;
  login(method, did, owner, walletId, creationChain);
  await refreshDeviceActive();
  await wake();
  return did;
}

/** Signs in again, which is required for changes to the identity itself. */
async function again() {
  const { did, method, owner } = identityContext.auth();
  if (!method || method === 'restore') throw new Error('Nobody is signed in');
  const { reauth } = await signIn(method, owner);
  return [reauth, did] as const;
}

export async function setPassword(oldPassword: string, newPassword: string): Promise<void> {
  const [reauth, did] = await again();
  await rekeyBackup(reauth, did, { oldPassword, newPassword });
  await setTwoFactorEnabled(did, newPassword !== '');
}

export async function hasPassword(): Promise<boolean> {
  await hydrateTwoFactor(identityContext.auth().did);
  return isTwoFactorEnabled();
}

export async function removeDevice(signerPub: string): Promise<void> {
  await revokeDevice(...(await again()), signerPub);
}

export async function revoke(password?: string): Promise<void> {
  const [reauth, did] = await again();
  await revokeDid(reauth, did, password);
  await revokeIdentityAndSwitch(did);
}
