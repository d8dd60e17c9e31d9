import type { Translator } from '@/i18n/i18n';

interface InviteCardFacts {
  /** Whether the current identity has sent the invitation. */
  mine: boolean;
  /** Whether the current identity has joined the group through this card. */
  iJoined: boolean;
  /** Whether the person who received the card is a member of the group. */
  peerJoined: boolean;
  /** Whether the current identity has asked to join in the last 24 hours and isn't a member yet. */
  pending: boolean;
  expired: boolean;
}

type InviteCardState = 'open' | 'joined' | 'pending' | 'expired';

export function inviteCardState(facts: InviteCardFacts): InviteCardState {
  const { mine, iJoined, peerJoined, pending, expired } = facts;
  if (mine ? peerJoined : iJoined) return 'joined';
  if (pending && !mine) return 'pending';
  return expired ? 'expired' : 'open';
}

export interface InviteCardLook {
  kind: 'button' | 'note';
  label: string;
  /** Background colour of the button. */
  bg?: string;
  color: string;
  /** Whether a tap on the button starts joining. */
  actionable: boolean;
}

const DIM = '#8A8F9C';
const DIMMER = '#9AA3AF';

const note = (label: string, color: string) =>
  ({ kind: 'note', label, color, actionable: false }) as const;

const stillButton = (label: string, color: string) =>
  ({ kind: 'button', label, bg: '#EDF0F5', color, actionable: false }) as const;

const WAITING = note('已发送邀请 · 等待加入', DIM);

const LOOKS: Record<'sent' | 'received', Record<InviteCardState, InviteCardLook>> = {
  received: {
    open: { kind: 'button', label: '加入群聊', bg: '#483F61', color: '#FFFFFF', actionable: true },
    joined: stillButton('✓ 已加入群聊', DIM),
    pending: stillButton('待群主确认', DIMMER),
    expired: stillButton('邀请已失效', DIMMER),
  },
  sent: {
    open: WAITING,
    joined: note('对方已加入群聊', DIM),
    pending: WAITING,
    expired: note('邀请已失效', DIMMER),
  },
};

export const inviteCardLook = (mine: boolean, state: InviteCardState): InviteCardLook =>
  LOOKS[mine ? 'sent' : 'received'][state];

export const formatInviteCardSubtitle = (count: number, t: Translator): string =>
  count > 0 ? t('{count} 名成员 · 群聊邀请', { count }) : t('群聊邀请');
