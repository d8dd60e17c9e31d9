import type { RunningAccount } from '@/services/relay/lifecycle/running-account';

/**
 * The device session and the connection that a message is sent with. Fails while messaging doesn't
 * run, or still runs for another identity than the one whose chats are shown, so that the caller
 * tries again.
 */
export function runningFor(account: Pick<RunningAccount, 'session' | 'transport' | 'sameAccount'>) {
  const [session, transport] = [account.session(), account.transport()];
  if (!session || !transport || !account.sameAccount(session)) {
    throw new Error('relay-service 未启动');
  }
  return { session, transport };
}
