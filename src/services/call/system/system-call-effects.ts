import { logFailure } from '@/lib/errors';
import type { SystemCallMemory } from './system-call-memory';
import type { SystemCallOptions } from './system-call-options';
import type { SystemActionEffect } from './system-call-types';

interface SystemCallEffectsPorts {
  options: SystemCallOptions;
  memory: SystemCallMemory;
  noticeHostDecline(): void;
}

/**
 * Carries out a step that `planAction` has planned, after the user pressed a button on the system's
 * call screen or the system dropped a call. Returns a promise if that takes time.
 */
export function createSystemCallEffects(ports: SystemCallEffectsPorts) {
  const { options, memory, noticeHostDecline } = ports;
  const { native } = options;

  async function setMicrophone(
    setter: 'setMic' | 'setConferenceMic',
    { on, ref, requestId }: { on: boolean; ref: string; requestId?: string },
  ): Promise<void> {
    const set = async () => options[setter](on);
    const ok = await set().catch(logFailure(`[callkit] ${setter} failed:`));
    native.muteResult(ref, ok === true, requestId);
  }

  return function run(effect: SystemActionEffect): unknown {
    switch (effect.do) {
      case 'banner':
        return options
          .bannerAction(effect.action, effect.id)
          .catch(logFailure(`[callkit] banner ${effect.action} failed:`));
      case 'acceptSecond':
        memory.acceptingSecond = effect.key;
        return options.acceptSecond();
      case 'deferAccept':
        memory.deferredAccept = effect.key;
        return undefined;
      case 'accept':
      case 'reject':
      case 'hangup':
        return options[effect.do](effect.key);
      case 'rejectSecond':
      case 'markAutoJoin':
      case 'clearInvite':
        return options[effect.do]();
      case 'leave':
        return options.leaveConference();
      case 'hostDeclineOnly':
        return noticeHostDecline();
      case 'end':
        return native.end(effect.ref, effect.reason, effect.onlyIfRinging);
      case 'suppress':
        for (const key of effect.keys) {
          if (!memory.suppressed.has(key)) memory.suppressed.set(key, false);
        }
        return undefined;
      case 'muteResult':
        return native.muteResult(effect.ref, effect.ok, effect.requestId);
      case 'setMic':
      case 'setConferenceMic':
        return setMicrophone(effect.do, effect);
    }
  };
}
