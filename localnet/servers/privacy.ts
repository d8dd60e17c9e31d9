import type { Privacy, State } from '../state.ts';

type Rule = 'whoCanMsg' | 'whoCanSee' | 'whoCanCall';

/** The settings of people who haven't chosen any. */
const DEFAULTS = {
  whoCanMsg: 'PRIVACY_SCOPE_ANYONE',
  whoCanSee: 'PRIVACY_SCOPE_CONTACTS',
  whoCanCall: 'PRIVACY_SCOPE_ANYONE',
} as const;
const ALLOWLISTS = {
  whoCanMsg: 'msgAllowlist',
  whoCanSee: 'seeAllowlist',
  whoCanCall: 'callAllowlist',
} as const satisfies Record<Rule, keyof Privacy>;

/** Whether `owner` lets `other` write, call or see their presence, whichever `rule` names. */
export function allows(state: State, owner: string, rule: Rule, other: string): boolean {
  if (owner === other) return true;
  if (isBlocked(state, owner, other)) return false;
  const chosen = state.privacy.get(owner);
  switch (chosen?.[rule] ?? DEFAULTS[rule]) {
    case 'PRIVACY_SCOPE_ANYONE':
      return true;
    case 'PRIVACY_SCOPE_CONTACTS':
      return state.relations.get(owner, other)?.state === 'RELATION_STATE_SINGLE';
    default:
      return chosen?.[ALLOWLISTS[rule]].includes(other) ?? false;
  }
}

export const isBlocked = ({ blocks, relations }: State, owner: string, other: string): boolean =>
  blocks.get(owner, other) !== undefined ||
  relations.get(owner, other)?.state === 'RELATION_STATE_BLOCKED';
