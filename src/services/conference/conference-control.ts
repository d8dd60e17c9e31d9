import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { MEETING_CTRL_KIND } from '@/services/relay/call-signal';
import * as conferenceStore from './conference-store';
import type { ConferenceRuntime, InviteChannel } from './create-conference-runtime';

const LEAVE_ATTEMPTS = 2;

const { LEAVE, MUTE, UNMUTE, REMOVE, KEYREQ } = MEETING_CTRL_KIND;

type HostAction = 'MUTE' | 'UNMUTE' | 'REMOVE';
const HOST_ACTIONS: Readonly<Record<number, HostAction>> = {
  [MUTE]: 'MUTE',
  [UNMUTE]: 'UNMUTE',
  [REMOVE]: 'REMOVE',
};

export interface ConferenceCtrlMessage {
  /** One of `MEETING_CTRL_KIND`. */
  kind: number;
  from: Did;
  /** Whom it is about. */
  target?: Did;
}

interface ControlSender {
  send(kind: number, options?: { target: Did }): Promise<unknown>;
}

interface ConferenceControlPorts {
  store: Pick<
    typeof conferenceStore,
    'conferenceState' | 'endConference' | 'removeMember' | 'setConferenceNotice' | 'setMutedByHost'
  >;
}

/**
 * What members of a meeting tell each other beside its channel. Whoever starts or joins a meeting binds
 * its runtime here, and the end of the meeting unbinds it. Only the host may mute and remove.
 */
export function createConferenceControl({ store }: ConferenceControlPorts) {
  let sender: ControlSender | null = null;
  let keyRequests: { onKeyReq(from: Did): void } | null = null;
  let invitations: Pick<ConferenceRuntime, 'inviteDirect'> | null = null;
  let leaving: Promise<void> | null = null;

  async function leave(to: ControlSender): Promise<void> {
    for (let attempt = 1; attempt <= LEAVE_ATTEMPTS; attempt++) {
      try {
        await to.send(LEAVE);
        return;
      } catch (error) {
        const count = `(第 ${attempt}/${LEAVE_ATTEMPTS} 次)`;
        console.warn(`[conference-ctrl] LEAVE 发送失败${count}:`, messageOf(error));
      }
    }
  }

  /** Whether it was sent. */
  async function send(name: string, kind: number, failure: string, target?: Did): Promise<boolean> {
    if (!sender) {
      console.warn(`[conference-ctrl] 会控端口未装配,${name} 未发出`);
      return false;
    }
    try {
      await sender.send(kind, target === undefined ? undefined : { target });
      return true;
    } catch (error) {
      logFailure(`[conference-ctrl] ${failure}:`)(error);
      return false;
    }
  }

  function applyHostAction(action: HostAction, target: Did): void {
    const self = store.conferenceState().members.find(({ isSelf }) => isSelf);
    const isSelf = target === self?.did;
    console.log(`[conference-ctrl] 主持人 ${action}`, { target: target.slice(0, 20), isSelf });
    if (action === 'REMOVE') {
      if (isSelf) store.endConference('你已被主持人移出会议', 'ctrl-removed');
      else store.removeMember(target);
      return;
    }
    store.setMutedByHost(target, action === 'MUTE');
    if (!isSelf) return;
    const text = action === 'MUTE' ? '你已被主持人静音' : '主持人已解除你的静音';
    store.setConferenceNotice({ text, kind: 'left' });
  }

  return {
    bindConferenceCtrl(next: ControlSender | null): void {
      sender = next;
    },
    bindConferenceKeyReq(next: typeof keyRequests): void {
      keyRequests = next;
    },
    bindConferenceDirectInvite(next: typeof invitations): void {
      invitations = next;
    },

    /** False if the invitation wasn't sent. */
    async inviteToConference(did: Did, channel: InviteChannel): Promise<boolean> {
      if (invitations) return invitations.inviteDirect(did, channel);
      console.warn('[conference-ctrl] 会中邀请端口未装配,通知未发出');
      return false;
    },

    /** Never fails, and tries twice. */
    async sendConferenceLeave(): Promise<void> {
      if (!sender) {
        console.warn('[conference-ctrl] 会控端口未装配,LEAVE 未发出');
        return;
      }
      const task = leave(sender).finally(() => {
        if (leaving === task) leaving = null;
      });
      leaving = task;
      await task;
    },

    /** Until then the runtime of the meeting must stay. */
    conferenceLeaveSettled: (): Promise<void> => leaving ?? Promise.resolve(),

    applyConferenceCtrl({ kind, from, target }: ConferenceCtrlMessage): void {
      const { hostDid } = store.conferenceState();
      const isFromHost = hostDid !== '' && from === hostDid;
      const hostAction = HOST_ACTIONS[kind];
      if (kind === LEAVE) {
        if (isFromHost) store.endConference(undefined, 'ctrl-host-leave');
        else store.removeMember(from);
      } else if (kind === KEYREQ) {
        if (keyRequests) keyRequests.onKeyReq(from);
        else console.warn('[conference-ctrl] 收到 KEYREQ 但补钥端口未装配 —— 对方画面会一直冻着');
      } else if (!hostAction) {
        console.log(`[conference-ctrl] 不处理的会控 kind=${kind} from=${from.slice(0, 16)}`);
      } else if (!isFromHost) {
        const text = `非主持人发的 ${hostAction},丢弃 from=${from.slice(0, 16)}`;
        console.warn(`[conference-ctrl] ${text}`);
      } else if (target) applyHostAction(hostAction, target);
    },

    async sendConferenceRemove(target: Did): Promise<void> {
      await send('REMOVE', REMOVE, 'REMOVE 发送失败(不阻塞 kick)', target);
    },

    async sendConferenceMute(target: Did, muted: boolean): Promise<void> {
      const failure = 'MUTE/UNMUTE 发送失败(不阻塞 /moderate)';
      const sent = await send('MUTE/UNMUTE', muted ? MUTE : UNMUTE, failure, target);
      const name = muted ? 'MUTE' : 'UNMUTE';
      if (sent) console.log(`[conference-ctrl] 已广播 ${name} target=${target.slice(0, 20)}`);
    },

    async requestConferenceKey(): Promise<void> {
      await send('KEYREQ', KEYREQ, 'KEYREQ 发送失败');
    },
  };
}

export const {
  bindConferenceCtrl,
  bindConferenceKeyReq,
  bindConferenceDirectInvite,
  inviteToConference,
  sendConferenceLeave,
  conferenceLeaveSettled,
  applyConferenceCtrl,
  sendConferenceRemove,
  sendConferenceMute,
  requestConferenceKey,
} = createConferenceControl({ store: conferenceStore });
