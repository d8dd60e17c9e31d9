/** Carries out the requests of devices in a meeting. Refusals are thrown. */

import {
  type ClientFrame,
  type Ctrl,
  CtrlAction,
  EndReason,
  type InviteWindow,
  type MediaTicket,
  MeetingState,
  PeerEventKind,
  ResultCode,
  type Signal,
  SignalType,
  type StartInvite,
} from '@/services/wire/gen/signal-v1-meeting';
import { type Device, isSame, keyOf, type Meeting } from './meeting.ts';

const INVITE_MS = 60_000;
/** Extra time in which an invitee's answer can still arrive, if it was given in time. */
const ANSWER_TRAVEL_MS = 5000;

export class MeetingRefusal extends Error {
  readonly code: ResultCode;

  constructor(code: ResultCode) {
    super(ResultCode[code]);
    this.code = code;
  }
}

export interface Outcome {
  ticket?: MediaTicket | undefined;
  invite?: InviteWindow;
  /**
   * Runs after the reply was sent. A meeting is ended here, because the device gets no reply after
   * the end.
   */
  afterwards?(): void;
}

export type Obey = ReturnType<typeof createCommands>;

export function createCommands(meeting: Meeting, now: () => number) {
  const { snapshot, isCall, creator } = meeting;
  /** Devices of the callee on which the call rings. */
  const ringing = new Set<string>();

  const isHost = ({ did }: Device) => did === snapshot.ownerDid;
  const ending = (reason: EndReason): Outcome => ({ afterwards: () => meeting.end(reason) });

  function startInvite(from: Device, { inviteId, inviteeDids }: StartInvite): Outcome {
    const known = snapshot.invitations.find((window) => sameBytes(window.inviteId, inviteId));
    if (known) return { invite: known };
    const suits = isCall
      ? inviteeDids.join() === snapshot.calleeDid
      : inviteeDids.every((did) => /^did:zq:[0-9a-f]{32}$/.test(did) && did !== from.did);
    require(suits && inviteeDids.length > 0 && isId(inviteId), 'BAD_REQUEST');
    require(isHost(from), 'NOT_HOST');
    const isReady = meeting.memberOf(creator)?.connected && !(isCall && snapshot.invitations[0]);
    require(isReady, 'INVALID_STATE');
    const started = now();
    const invite = {
      inviteId,
      inviteeDids,
      inviter: from,
      startedAtMs: BigInt(started),
      deadlineMs: BigInt(started + INVITE_MS),
      acceptUntilMs: BigInt(started + INVITE_MS + ANSWER_TRAVEL_MS),
    };
    meeting.invite(invite);
    return { invite };
  }

  function takeInvitation(from: Device, { inviteId, clickedAtMs }: Signal): void {
    const window = snapshot.invitations.find((known) => sameBytes(known.inviteId, inviteId));
    require(window, 'INVITE_EXPIRED');
    require(window.inviteeDids.includes(from.did), 'NOT_ELIGIBLE');
    const isInTime =
      clickedAtMs >= window.startedAtMs &&
      clickedAtMs <= window.deadlineMs &&
      now() <= Number(window.acceptUntilMs);
    require(isInTime, 'INVITE_EXPIRED');
  }

  function accept(from: Device, signal: Signal): Outcome {
    requireCallee(from);
    if (!isSame(snapshot.answeredBy, from)) {
      require(!snapshot.answeredBy, 'ANSWERED_ELSEWHERE');
      takeInvitation(from, signal);
      meeting.addMember(from, () =>
        Object.assign(snapshot, {
          state: MeetingState.MEETING_STATE_ACTIVE,
          answeredBy: from,
          answeredAtMs: BigInt(now()),
          invitations: [],
        }),
      );
    }
    return { ticket: meeting.ticketFor(from) };
  }

  function joinGroup(from: Device, signal: Signal): Outcome {
    require(!isCall, 'BAD_REQUEST');
    if (!meeting.memberOf(from)) {
      const isElsewhere = snapshot.mediaMembers.some(({ device }) => device?.did === from.did);
      require(!isElsewhere, 'ANSWERED_ELSEWHERE');
      takeInvitation(from, signal);
      meeting.addMember(from, () => {
        const isIn = (did: string) => snapshot.mediaMembers.some((m) => m.device?.did === did);
        const open = snapshot.invitations.filter((window) => !window.inviteeDids.every(isIn));
        Object.assign(snapshot, { invitations: open });
      });
    }
    return { ticket: meeting.ticketFor(from) };
  }

  function decline(from: Device, isBusy: boolean): Outcome {
    requireCallee(from);
    require(!snapshot.answeredBy, 'ANSWERED_ELSEWHERE');
    if (!isBusy) return ending(EndReason.END_REASON_REJECTED);
    ringing.delete(keyOf(from));
    return ringing.size > 0 ? {} : ending(EndReason.END_REASON_BUSY);
  }

  function requireCallee({ did }: Device): void {
    require(isCall && did === snapshot.calleeDid, 'NOT_ELIGIBLE');
  }

  function answerSignal(from: Device, signal: Signal): Outcome {
    switch (signal.type) {
      case SignalType.SIGNAL_TYPE_RINGING:
        requireCallee(from);
        ringing.add(keyOf(from));
        return {};
      case SignalType.SIGNAL_TYPE_ACCEPT:
        return accept(from, signal);
      case SignalType.SIGNAL_TYPE_REJECT:
      case SignalType.SIGNAL_TYPE_BUSY:
        return decline(from, signal.type === SignalType.SIGNAL_TYPE_BUSY);
      case SignalType.SIGNAL_TYPE_GROUP_JOIN:
        return joinGroup(from, signal);
      case SignalType.SIGNAL_TYPE_APP_DATA:
        require(meeting.memberOf(from), 'NOT_ELIGIBLE');
        return {};
      default:
        // Signals without a case above are refused. To hang up or cancel, a device sends a `leave`
        // request instead.
        throw new MeetingRefusal(ResultCode.RESULT_CODE_BAD_REQUEST);
    }
  }

  /** Passes a signal on. Each recipient gets only the content that is encrypted for them. */
  function passOn(from: Device, signal: Signal): void {
    const { instanceId, stateVersion } = snapshot;
    for (const { to } of signal.envelopes) {
      if (!to) continue;
      const envelopes = signal.envelopes.filter((envelope) => envelope.to?.did === to.did);
      for (const connection of meeting.connectionsOf(to)) {
        if (isSame(connection.device, from)) continue;
        connection.send({
          signal: { instanceId, stateVersion, from, signal: { ...signal, envelopes } },
        });
      }
    }
  }

  function takeSignal(from: Device, signal: Signal): Outcome {
    const recipients = signal.envelopes.map(({ to }) => to?.did);
    const areDistinct = recipients.length > 0 && new Set(recipients).size === recipients.length;
    require(areDistinct && recipients.every((did) => did && meeting.mayLook(did)), 'BAD_REQUEST');
    const outcome = answerSignal(from, signal);
    passOn(from, signal);
    return outcome;
  }

  function control(from: Device, { action, targetDid }: Ctrl): Outcome {
    require(isHost(from), 'NOT_HOST');
    require(!isCall, 'INVALID_STATE');
    if (action === CtrlAction.CTRL_ACTION_END) return ending(EndReason.END_REASON_HOST_LEFT);
    const targets = snapshot.mediaMembers.filter(({ device }) => device?.did === targetDid);
    require(targets.length > 0, 'NOT_FOUND');
    switch (action) {
      case CtrlAction.CTRL_ACTION_MUTE:
      case CtrlAction.CTRL_ACTION_UNMUTE:
        meeting.change(() => {
          for (const target of targets) {
            target.publishAllowed = action === CtrlAction.CTRL_ACTION_UNMUTE;
          }
        });
        return {};
      case CtrlAction.CTRL_ACTION_KICK:
        require(targetDid !== from.did, 'BAD_REQUEST');
        for (const { device } of targets) {
          if (device) meeting.removeMember(device, PeerEventKind.PEER_EVENT_KIND_KICKED);
        }
        meeting.forget(targetDid);
        return {};
      default:
        throw new MeetingRefusal(ResultCode.RESULT_CODE_BAD_REQUEST);
    }
  }

  function leave(from: Device): Outcome {
    // A callee's device that hasn't answered isn't a member. The call goes on without it, because
    // another device may have answered or still do so.
    if (!meeting.memberOf(from)) return {};
    if (isCall) {
      return ending(
        snapshot.answeredBy ? EndReason.END_REASON_HANGUP : EndReason.END_REASON_CANCELED,
      );
    }
    if (isHost(from)) return ending(EndReason.END_REASON_HOST_LEFT);
    return {
      afterwards: () => meeting.removeMember(from, PeerEventKind.PEER_EVENT_KIND_LEFT),
    };
  }

  function refreshTicket(from: Device): Outcome {
    const ticket = meeting.ticketFor(from);
    require(ticket, 'NOT_ELIGIBLE');
    return { ticket };
  }

  return (from: Device, frame: ClientFrame): Outcome => {
    require(!meeting.isEnded(), 'ENDED');
    if (frame.startInvite) return startInvite(from, frame.startInvite);
    if (frame.signal) return takeSignal(from, frame.signal);
    if (frame.ctrl) return control(from, frame.ctrl);
    return frame.leave ? leave(from) : refreshTicket(from);
  };
}

type NameOf<Code> = Code extends `RESULT_CODE_${infer Name}` ? Name : never;

function require(holds: unknown, otherwise: NameOf<keyof typeof ResultCode>): asserts holds {
  if (!holds) throw new MeetingRefusal(ResultCode[`RESULT_CODE_${otherwise}`]);
}

/** Whether these are 16 bytes that are not all zero. */
export const isId = (bytes: Uint8Array): boolean =>
  bytes.length === 16 && bytes.some((byte) => byte !== 0);

export const sameBytes = (one: Uint8Array, other: Uint8Array): boolean =>
  Buffer.compare(one, other) === 0;
