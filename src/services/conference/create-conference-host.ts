import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { MeetingChannelError } from '@/services/meeting/meeting-error';
import { CtrlAction, ResultCode } from '@/services/wire/gen/signal-v1-meeting';
import type { conferenceRuntime } from './conference-runtime';
import type { conferenceState } from './conference-store';
import type { GroupMeetingSession } from './sessions/group-meeting-session';

const ACTIONS = {
  mute: CtrlAction.CTRL_ACTION_MUTE,
  unmute: CtrlAction.CTRL_ACTION_UNMUTE,
  kick: CtrlAction.CTRL_ACTION_KICK,
};
type Action = keyof typeof ACTIONS;

/**
 * Whether a host's action has worked. `message` tells the user why not. It is Chinese, and
 * translated where it is shown.
 */
export type HostResult = { ok: true } | { ok: false; message: string };

interface ConferenceHostPorts {
  conferenceRuntime: typeof conferenceRuntime;
  conferenceState: typeof conferenceState;
}

/**
 * The host's actions on members. Their result appears in the conference store when the meeting's
 * server sends its next snapshot.
 */
export function createConferenceHost(ports: ConferenceHostPorts) {
  let session: Pick<GroupMeetingSession, 'control'> | null = null;

  async function run(action: Action, did: Did): Promise<HostResult> {
    if (!session) {
      console.warn(`[conference-host] 主持控制未装配,${action} 未发出`);
      return { ok: false, message: '操作不可用' };
    }
    try {
      await session.control(ACTIONS[action], did);
      return { ok: true };
    } catch (error) {
      logFailure('[conference-host] sidecar control failed', { action })(error);
      return { ok: false, message: isNotHost(error) ? '你不是主持人' : '操作失败，请重试' };
    }
  }

  return {
    /** Disables the host's actions. */
    releaseConferenceHost(): void {
      session = null;
    },

    /** Enables the host's actions for a meeting. Returns false if it isn't the current one. */
    buildConferenceHost(meetingId: string): boolean {
      const current = ports.conferenceRuntime()?.session;
      if (!current || current.channel.getSnapshot()?.meetingId !== meetingId) {
        console.warn('[conference-host] central runtime unavailable');
        return false;
      }
      session = current;
      console.log('[conference-host] 主持控制已装配', meetingId.slice(0, 8));
      return true;
    },

    hostToggleMute(did: Did): Promise<HostResult> {
      const member = ports.conferenceState().members.find((other) => other.did === did);
      return run(member?.mutedByHost ? 'unmute' : 'mute', did);
    },

    hostRemove: (did: Did): Promise<HostResult> => run('kick', did),
  };
}

const isNotHost = (error: unknown): boolean =>
  error instanceof MeetingChannelError && error.code === ResultCode.RESULT_CODE_NOT_HOST;
