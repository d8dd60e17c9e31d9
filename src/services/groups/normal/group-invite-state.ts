import { bodyOf, type Did } from '@/lib/did';
import { createSnapshot } from '@/lib/snapshot';
import type { InviteExpiryState } from '@/services/groups/requests/group-types';

type States = ReadonlyMap<string, InviteExpiryState>;

/**
 * Remembers when each group's invite expires, as the store last reported it, for the screens that
 * show it.
 */
export function createGroupInviteState() {
  const states = createSnapshot<States>(new Map());

  return {
    subscribe: states.subscribe,

    /** The known expiry, whatever version of the invite it belongs to. */
    heldInviteExpiry: (did: Did, groupId: string): InviteExpiryState | undefined =>
      states.get().get(keyOf(did, groupId)),

    /** Ignores a state that is older than the present one: answers can arrive out of order. */
    setGroupInviteExpiry(did: Did, groupId: string, state: InviteExpiryState): void {
      const key = keyOf(did, groupId);
      const held = states.get().get(key);
      if (state.ver <= 0 || (held && isOlder(state, held))) return;
      const { originalExpiry = held?.ver === state.ver ? held.originalExpiry : undefined } = state;
      const next = { ...state, ...(originalExpiry !== undefined && { originalExpiry }) };
      if (!held || !isSame(held, next)) states.set(new Map(states.get()).set(key, next));
    },

    getGroupInviteExpiry(did: Did, groupId: string, ver: number): InviteExpiryState | undefined {
      const held = states.get().get(keyOf(did, groupId));
      return held?.ver === ver ? held : undefined;
    },

    /**
     * Forgets the expiry time of the group's invite. With `ver`, only if the invite has that
     * version.
     */
    clearGroupInviteExpiry(did: Did, groupId: string, ver?: number): void {
      const key = keyOf(did, groupId);
      const held = states.get().get(key);
      if (!held || (ver !== undefined && ver !== held.ver)) return;
      states.set(new Map([...states.get()].filter(([other]) => other !== key)));
    },
  };
}

/**
 * When an invite expires, 0 for never: at the time that the owner has set, otherwise at the one
 * that the link of a private group names.
 */
export const effectiveInviteExpiry = ({
  found,
  expiry,
  originalExpiry,
}: InviteExpiryState): number | undefined => (found ? expiry : originalExpiry);

const keyOf = (did: Did, groupId: string): string => `${bodyOf(did)}|${groupId}`;

const isOlder = (state: InviteExpiryState, held: InviteExpiryState): boolean =>
  state.ver < held.ver ||
  (state.ver === held.ver && BigInt(state.revision) < BigInt(held.revision));

const isSame = (a: InviteExpiryState, b: InviteExpiryState): boolean =>
  a.ver === b.ver &&
  a.found === b.found &&
  a.expiry === b.expiry &&
  a.revision === b.revision &&
  a.originalExpiry === b.originalExpiry;
