import { serverTimeNow } from '@/core/server-clock';
import { type Did, type DidHex, didHex } from '@/lib/did';
import { nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSharedRuns } from '@/lib/shared-runs';
import { createSnapshot } from '@/lib/snapshot';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { InviteCardStatuses } from '@/services/groups/requests/group-types';

/**
 * After this time without an answer, a user can apply again, because applicants don't hear of a
 * refusal.
 */
const WAIT_MS = 24 * 3_600_000;

interface InviteCardPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  now?(): number;
}

interface Cards {
  owner: DidHex | null;
  used: ReadonlySet<MessageRowId>;
  /**
   * The state of invitation cards, by their ids, and of applications to join, by the text that
   * `slotOf` makes from the group's id.
   */
  statuses: InviteCardStatuses;
  /**
   * When the identity applied to join groups. An application is listed under `slotOf(groupId)`, and
   * also under its invitation card's id if it has one.
   */
  appliedAt: Partial<Record<string, number>>;
}

/** "open": the invitation can be used, as far as this device knows. */
export type InviteCardLocalStatus = InviteCardStatuses[string] | 'open';

const NOBODYS: Cards = { owner: null, used: new Set(), statuses: {}, appliedAt: {} };

/**
 * Remembers how an identity has used the invitations in its chats, and which groups it has applied
 * to join. The signed-in identity's entries are kept in memory.
 */
export function createInviteCardState({ kvGet, kvSet, now = serverTimeNow }: InviteCardPorts) {
  const inTurn = createQueue();
  const submissions = createSharedRuns<void>();
  const loaded = createSnapshot(NOBODYS);

  async function read(owner: DidHex): Promise<Cards> {
    const [used, statuses, times] = await Promise.all(
      [usedKey, statusKey, appliedKey].map((keyOf) => kvGet(keyOf(owner)).catch(nothingIfDamaged)),
    );
    const entries = Object.entries(Object(statuses)).filter(([, status]) => isStatus(status));
    return {
      owner,
      used: new Set(Array.isArray(used) ? used : []),
      statuses: Object.fromEntries(entries) as InviteCardStatuses,
      appliedAt: Object(times),
    };
  }

  function statusOf({ statuses, appliedAt }: Cards, entry: string): InviteCardLocalStatus {
    const status = statuses[entry] ?? 'open';
    const isOver = now() - (appliedAt[entry] ?? now()) > WAIT_MS;
    return status === 'pending' && isOver ? 'open' : status;
  }

  const cardsOf = async (did: Did): Promise<Cards> =>
    loaded.get().owner === didHex(did) ? loaded.get() : read(didHex(did));

  const change = (did: Did, next: (cards: Cards) => Cards): Promise<void> =>
    inTurn(async () => {
      const cards = await cardsOf(did);
      const changed = next(cards);
      if (changed === cards) return;
      const owner = didHex(did);
      if (loaded.get().owner === owner) loaded.set(changed);
      if (changed.used !== cards.used) await kvSet(usedKey(owner), [...changed.used]);
      if (changed.appliedAt !== cards.appliedAt) await kvSet(appliedKey(owner), changed.appliedAt);
      if (changed.statuses !== cards.statuses) await kvSet(statusKey(owner), changed.statuses);
    });

  const hasPendingInviteApplication = async (did: Did, groupId: string): Promise<boolean> =>
    statusOf(await cardsOf(did), slotOf(groupId)) === 'pending';

  /**
   * Whether the identity has applied to join the group. Also true if the application is unanswered
   * and old enough to be repeated.
   */
  const hasAppliedToGroup = async (did: Did, groupId: string): Promise<boolean> =>
    (await cardsOf(did)).statuses[slotOf(groupId)] === 'pending';

  async function submit(
    did: Did,
    groupId: string,
    card: MessageRowId | undefined,
    request: () => Promise<unknown>,
  ): Promise<void> {
    if (await hasPendingInviteApplication(did, groupId)) return;
    await request();
    const entries = [slotOf(groupId), ...(card ? [card] : [])];
    await change(did, (cards) =>
      entries.reduce((applied, entry) => withStatus(applied, entry, 'pending'), {
        ...cards,
        appliedAt: {
          ...cards.appliedAt,
          ...Object.fromEntries(entries.map((entry) => [entry, now()])),
        },
      }),
    );
  }

  return {
    subscribe: loaded.subscribe,

    /**
     * Loads how the identity has used the invitations in its chats. Until this has resolved, all of
     * them seem unused.
     */
    hydrateInviteCardUsed: (did: Did): Promise<void> =>
      inTurn(async () => {
        loaded.set(NOBODYS);
        loaded.set(await read(didHex(did)));
      }),

    inviteCardUsed: (card: MessageRowId): boolean => loaded.get().used.has(card),
    inviteCardLocalStatus: (card: MessageRowId): InviteCardLocalStatus =>
      statusOf(loaded.get(), card),

    markInviteCardUsed: (did: Did, card: MessageRowId): Promise<void> =>
      change(did, (cards) =>
        cards.used.has(card) ? cards : { ...cards, used: new Set([...cards.used, card]) },
      ),

    /**
     * Notes that an invitation can't be used any more. Does nothing if it was used or its
     * application is pending.
     */
    markInviteCardRevoked: (did: Did, card: MessageRowId): Promise<void> =>
      change(did, (cards) => {
        const isSettled = cards.used.has(card) || statusOf(cards, card) === 'pending';
        return isSettled ? cards : withStatus(cards, card, 'revoked');
      }),

    hasPendingInviteApplication,

    hasAppliedToGroup,

    /**
     * Applies to join a group. Does nothing while an earlier application is unanswered and too new
     * to be repeated.
     */
    submitInviteApplication: (
      did: Did,
      groupId: string,
      card: MessageRowId | undefined,
      request: () => Promise<unknown>,
    ): Promise<void> =>
      submissions.run(`${didHex(did)}${slotOf(groupId)}`, () =>
        submit(did, groupId, card, request),
      ),

    /**
     * Removes the user's pending application to join a group if `check`, which the caller passes,
     * finds that they are a member now. `check` then returns a function that may show them a
     * notice. If that function returns false, because another identity has signed in, the
     * application stays.
     */
    async settlePendingInviteApplication(
      did: Did,
      groupId: string,
      check: () => Promise<(() => boolean) | null>,
    ): Promise<void> {
      const slot = slotOf(groupId);
      await submissions.get(`${didHex(did)}${slot}`)?.catch(() => {});
      if (!(await hasAppliedToGroup(did, groupId))) return;
      const commit = await check();
      if (!commit) return;
      await change(did, (cards) => {
        const { [slot]: application, ...statuses } = cards.statuses;
        return application === 'pending' && commit() ? { ...cards, statuses } : cards;
      });
    },
  };
}

const withStatus = (cards: Cards, entry: string, status: InviteCardStatuses[string]): Cards => ({
  ...cards,
  statuses: { ...cards.statuses, [entry]: status },
});

const isStatus = (value: unknown): boolean => value === 'pending' || value === 'revoked';

/**
 * The key of an application to join a group. Applications are stored among the invitation cards,
 * whose keys are message ids, and this can't equal one.
 */
const slotOf = (groupId: string): string => `\u0000application:${groupId.toLowerCase()}`;

const usedKey = (owner: DidHex): string => `chat.invite_card_used.v1.${owner}`;
const statusKey = (owner: DidHex): string => `chat.invite_card_status.v1.${owner}`;
const appliedKey = (owner: DidHex): string => `chat.invite_applied_at.v1.${owner}`;
