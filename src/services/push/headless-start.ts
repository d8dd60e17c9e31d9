import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { wakuTransport } from '@/platform/waku';
import { bindCallAccount } from '@/services/call/store/call-store';
import { bindConferenceAccount } from '@/services/conference/invites/pending-conference-invites';
import { messageRuntime } from '@/services/relay/message-runtime';
import { relayService } from '@/services/relay/relay-service';
import { authSnapshot, hydrateAuth } from '@/state/chats';
import { waitForFreshBlocks } from '@/state/contacts';

const starts = createSharedRuns<void>();

/**
 * Brings up what a push needs, in a process that the system may have started for nothing else. A later
 * start of the whole app goes on from there. Never fails: what doesn't come up only lacks.
 */
export const startForPush = (): Promise<void> => starts.run('', start);

async function start(): Promise<void> {
  if (!authSnapshot().loggedIn) await hydrateAuth();
  const { loggedIn, did } = authSnapshot();
  if (!loggedIn) return console.warn('[push] headless 本机没有登录的身份，不启动 relay');
  // With a screen, or for an earlier push.
  const running = relayService.session()?.did;
  if (running && bodyOf(running) === bodyOf(did)) return;

  const blocks = waitForFreshBlocks(did);
  blocks.catch(logFailure('[push] headless 屏蔽名单同步中止:'));
  relayService.setBlockListGate(did, blocks);
  listenForCalls(did);
  await messageRuntime
    .onMessageAccountChanged(wakuTransport)
    .catch(logFailure('[push] headless 启动 relay 失败，来电将拉不到邀请:'));
}

/** Nobody waits for it: until then, signals are kept. */
function listenForCalls(did: Did): void {
  const lost = (what: string) => logFailure(`[push] headless 挂载${what}将被丢弃:`);
  bindCallAccount(did).catch(lost('呼叫状态机失败，呼叫信令'));
  bindConferenceAccount(did).catch(lost('会议监听失败，群会议邀请'));
}
