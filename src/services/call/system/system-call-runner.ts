import { serverTimeNow } from '@/core/server-clock';
import { callTag } from '@/diagnostics/create-push-diag-log';
import { pushLog } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';
import type { SystemCallAction } from '@/platform/calls/system-call-ui';
import { nextViewDeadline } from '@/services/call/view/local-call-view';
import { planAction, targetOf } from './system-call-actions';
import { createSystemCallEffects } from './system-call-effects';
import { createSystemCallLook } from './system-call-look';
import { createSystemCallMemory } from './system-call-memory';
import { createSystemCallOps } from './system-call-ops';
import type { SystemCallOptions } from './system-call-options';
import { createSystemCallPass } from './system-call-pass';
import type { SystemCallStatus } from './system-call-status';
import type { PresentedCall, SystemActionEffect } from './system-call-types';

interface RunnerHost {
  status: SystemCallStatus;
  noticeHostDecline(): void;
  onUnbound(): void;
}

export type SystemCallRunner = ReturnType<typeof createSystemCallRunner>;

/**
 * Keeps the system's call screen in step with the app's calls:
 *
 *     a call changes ──> pass: what should be shown, what is? ──> the system is told the difference
 *     the user presses a button there ──> plan the effects ──> carry them out in the app ──> pass
 *
 * Passes never overlap, and several changes in a row cause only one pass.
 */
export function createSystemCallRunner(options: SystemCallOptions, host: RunnerHost) {
  const { native, centralized } = options;
  const { status, noticeHostDecline } = host;
  const memory = createSystemCallMemory();
  const look = createSystemCallLook({ options, memory });
  const apply = createSystemCallOps({ native, memory, schedule });
  const run = createSystemCallEffects({ options, memory, noticeHostDecline });
  const pass = createSystemCallPass({ options, memory, look, apply, status });
  /** The user's answer to a video call while the app wasn't open. It waits until the app is. */
  let heldAnswer: SystemCallAction | null = null;
  let isReleasing = false;
  let deadline: ReturnType<typeof setTimeout> | undefined;
  let isRunning = false;
  let isAskedAgain = false;
  let isScheduled = false;
  let isUnbound = false;

  function sync(): void {
    isAskedAgain = true;
    if (isUnbound || isRunning) return;
    isRunning = true;
    try {
      while (isAskedAgain && !isUnbound) {
        isAskedAgain = false;
        pass();
        awaitDeadline();
      }
    } finally {
      isRunning = false;
    }
    void releaseHeldAnswer();
  }

  function schedule(): void {
    if (isScheduled || isUnbound) return;
    isScheduled = true;
    void Promise.resolve()
      .then(() => {
        isScheduled = false;
        sync();
      })
      .catch(logFailure('[callkit] pass failed:'));
  }

  /**
   * Updates the system's call screen when the next invite expires, because no event reports that.
   */
  function awaitDeadline(): void {
    clearTimeout(deadline);
    const now = serverTimeNow();
    const next = nextViewDeadline(options.sources(), now);
    if (next !== null) deadline = setTimeout(schedule, next - now);
  }

  /**
   * Called when the user has pressed a button on the system's call screen, or the system has
   * dropped a call.
   */
  function act(action: SystemCallAction): void {
    if (isUnbound) return;
    const { id } = action;
    const { sources, entries, view, isSuppressed } = look();
    const seen = { view, snapshot: entries, links: sources.links };
    const target = targetOf(id, seen);
    const isEnd = action.action === 'end' || action.action === 'gone';

    if (action.action === 'accept' && target?.isVideo && !options.appActive()) {
      heldAnswer = action;
      console.log(`[callkit] video answer held until the app is open (unlocked) id=${short(id)}`);
      pushLog('call', 'info', 'video answer held until unlock', { ctx: { ref: callTag(id) } });
      schedule();
      return;
    }
    if (isEnd && heldAnswer) {
      const isSame = heldAnswer.id === id || (target && targetOf(heldAnswer.id, seen) === target);
      if (isSame) dropHeldAnswer(` (${action.action})`);
    }
    if (isEnd && target?.dir === 'in' && isUnanswered(target)) memory.endedRinging.add(target.key);

    const effects = planAction(action, {
      ...{ ...seen, centralized, acceptingSecond: memory.acceptingSecond },
      terminated: options.terminated,
      suppressed: isSuppressed,
      micOn: options.micOn(),
      conferenceMic: options.conferenceMic(),
    });
    logAction(action, target, effects);
    void finish(action, effects);
    schedule();
  }

  /**
   * Carries out in the app what the user has chosen on the system's call screen. After "end", that
   * screen waits until it is told that the call has ended.
   */
  async function finish(
    { action, requestId }: SystemCallAction,
    effects: readonly SystemActionEffect[],
  ): Promise<void> {
    const results = await Promise.allSettled(effects.map(async (effect) => run(effect)));
    for (const result of results) {
      if (result.status === 'fulfilled') continue;
      logFailure('[callkit] terminal action failed:')(result.reason);
    }
    if (action === 'end' && requestId) native.finishAction?.(requestId);
  }

  function dropHeldAnswer(why: string): void {
    if (!heldAnswer) return;
    console.log(`[callkit] held video answer dropped${why} id=${short(heldAnswer.id)}`);
    heldAnswer = null;
  }

  async function releaseHeldAnswer(): Promise<void> {
    if (!heldAnswer || isReleasing || isUnbound || !options.appActive()) return;
    isReleasing = true;
    const text = 'app open: waiting for the connection to settle before the held video answer';
    console.log(`[callkit] ${text} id=${short(heldAnswer.id)}`);
    const ready = async () => options.readyForCall();
    await ready().catch(logFailure('[callkit] relay not settled:'));
    isReleasing = false;
    if (!heldAnswer || isUnbound) return;

    const answer = heldAnswer;
    const { sources, entries, view } = look();
    const target = targetOf(answer.id, { view, snapshot: entries, links: sources.links });
    if (!target || !isUnanswered(target)) {
      dropHeldAnswer(`, call no longer waiting (stage=${target?.stage ?? 'gone'})`);
      return;
    }
    heldAnswer = null;
    console.log(`[callkit] running the held video answer id=${short(answer.id)}`);
    act(answer);
  }

  native.setCallWaitingEnabled(true);
  native.setMergeIntoRinging(false);
  const stops = [native.onAction(act), options.subscribe(schedule)];

  return {
    /** Tells the system's call screen at once what has changed in the app's calls. */
    sync,

    /** Resolves to whether the system has accepted an outgoing call. */
    outgoingReady(key: string): Promise<boolean> {
      sync();
      const isTaken = native
        .calls()
        .some(({ dir, ref, linked }) => dir === 'out' && (ref === key || linked === key));
      return memory.starts.get(key) ?? Promise.resolve(isTaken);
    },

    async startsSettled(): Promise<void> {
      sync();
      await Promise.all(memory.starts.values());
    },

    unbind(): void {
      if (isUnbound) return;
      isUnbound = true;
      for (const stop of stops) stop();
      clearTimeout(deadline);
      status.clear();
      host.onUnbound();
    },
  };
}

const isUnanswered = ({ stage }: PresentedCall): boolean => stage === 'hint' || stage === 'ringing';

const short = (id: string): string => id.slice(0, 12);

function logAction(
  { action, id }: SystemCallAction,
  target: PresentedCall | undefined,
  planned: readonly SystemActionEffect[],
): void {
  const effects = planned.map((effect) => effect.do).join(',') || '-';
  const { kind = 'none', stage = 'none', key } = target ?? {};
  console.log(`[callkit] ${action}`, short(id), effects);
  const ctx = { action, ref: callTag(id), mid: callTag(key), kind, stage, effects };
  pushLog('call', 'info', 'system action', { ctx });
  if (action !== 'end' && action !== 'gone') return;
  const known = { ref: short(id), mid: callTag(key), kind, stage, effects };
  pushLog('voip', 'warn', '[conference-diag] system-action', { ctx: known });
}
