import { newPairReceiver, publishPairChannel } from '@/components/account/pair-channel';
import * as codes from '@/components/account/pair-session';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { refreshDeviceActive, saveDeviceSession } from '@/services/e2ee/device-session';
import { acceptPairGrant, endorseDeviceOidc } from '@/services/identity';
import type { PairQrOffer } from '@/services/identity/pairing/pair-session';
import type { PairMessage } from '@/services/relay/pair-message';
import { login } from '@/state/chats';
import { identityContext } from '@/state/identity';
import { signIn } from './sign-in.ts';

/**
 * Returns the code that a new phone shows. The phone joins an identity once another phone agrees.
 */
export async function showCode(): Promise<string> {
  const receiver = newPairReceiver();
  await receiver.open();
  const { offer, qr } = codes.createPairSession(serverTimeNow());
  receiver.listen(offer.channelId, (message) => {
    // Stops listening after the first message, because the other phone sends the same one several
    // times.
    receiver.close().catch(logFailure('[pair] not closed:'));
    join(offer, message).catch(logFailure('[pair] failed:'));
  });
  return qr;
}

async function join(offer: PairQrOffer, message: PairMessage): Promise<void> {
  const pair = codes.getPendingPair();
  if (!pair) throw new Error('No code is shown');
  const { did, session, identity } = await acceptPairGrant(offer, message, pair);
  await saveDeviceSession(session);
  login(identity?.method ?? 'restore', did, identity?.owner);
  await refreshDeviceActive();
}

/**
 * Lets a new phone join this phone's identity. `qr` is the text of the code that the new phone
 * shows.
 */
export async function letIn(qr: string): Promise<void> {
  const offer = codes.parseAndVerifyOffer(qr, serverTimeNow());
  const { did, method, owner } = identityContext.auth();
  if (!offer || (method !== 'google' && method !== 'apple')) throw new Error('Not possible');
  const { reauth } = await signIn(method, owner);
  if (reauth.kind !== 'oidc') throw new Error('Not possible');
  const { material, jwt, oidcKind, iss } = reauth;
  await publishPairChannel(
    await endorseDeviceOidc(material, jwt, oidcKind, iss, did, offer),
    method,
  );
}
