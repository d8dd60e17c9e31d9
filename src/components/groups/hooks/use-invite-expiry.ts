import { useEffect, useState } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import type { ShowToast } from '@/hooks/use-toast';
import { logFailure } from '@/lib/errors';
import type { InviteExpiryTarget } from '@/services/groups/invites/create-invite-expiry-saver';
import {
  refreshGroupInviteExpiry,
  saveGroupInviteExpiry,
  waitForGroupInviteExpiry,
} from '@/services/groups/invites/invite-expiry-saver';
import { effectiveInviteExpiry } from '@/services/groups/normal/group-invite-state';
import { useGroupInviteExpiry } from '@/state/group-invites';

const DAY_MS = 86_400_000;

/** When an invite ends: after how many days, and at which time. Both are 0 if it never does. */
interface Expiry {
  days: number;
  until: number;
}

/**
 * The time until which an invite is valid. A new choice shows at once, while it is still being
 * saved.
 */
export function useInviteExpiry(
  { selfDid, groupId, ver, isPrivate }: InviteExpiryTarget,
  showToast: ShowToast,
) {
  const held = useGroupInviteExpiry(selfDid, groupId);
  const stored = held?.ver === ver ? effectiveInviteExpiry(held) : undefined;
  const [now] = useState(serverTimeNow);
  const [chosen, setChosen] = useState<Expiry>();
  const [hasFailed, setFailed] = useState(false);
  const tellFailure = useFailureNotice('链接有效期', showToast);
  const isMissing = stored === undefined && !hasFailed;

  // Fetches the expiry if it isn't known, for example because saving a new one has failed.
  useEffect(() => {
    if (!isMissing) return;
    let isShown = true;
    waitForGroupInviteExpiry(selfDid, groupId)
      .then(() => refreshGroupInviteExpiry({ selfDid, groupId, ver, isPrivate }))
      .then((state) => effectiveInviteExpiry(state) !== undefined)
      .catch(logFailure('[invite-expiry] 重新读取有效期失败', { groupId, ver, isPrivate }))
      .then((isKnown) => {
        if (isShown && !isKnown) setFailed(true);
      });
    return () => {
      isShown = false;
    };
  }, [isMissing, selfDid, groupId, ver, isPrivate]);

  return {
    /** Whether a newer invite has replaced this one, which is then no longer valid. */
    isReplaced: held !== undefined && held.ver !== ver,
    /** When the invite ends. Undefined until that has been read. */
    expiry: chosen ?? (stored === undefined ? undefined : expiryAt(stored, now)),
    hasFailed: hasFailed && stored === undefined,
    retry: () => setFailed(false),

    /** Shows an expiry without saving it. Without `days`, the saved one shows again. */
    preview: (days?: number): void => setChosen(days === undefined ? undefined : endIn(days)),

    async choose(days: number): Promise<void> {
      const choice = endIn(days);
      setChosen(choice);
      const target = { selfDid, groupId, ver, isPrivate };
      const isNewest = await saveGroupInviteExpiry(target, choice.until).then(
        (saved) => saved !== undefined,
        (error) => {
          logFailure('[invite-expiry] 保存有效期失败', { groupId, ver, isPrivate })(error);
          tellFailure('保存失败,请重试');
          return true;
        },
      );
      if (isNewest) setChosen((current) => (current === choice ? undefined : current));
    },
  };
}

const endIn = (days: number): Expiry => ({
  days,
  until: days > 0 ? serverTimeNow() + days * DAY_MS : 0,
});

function expiryAt(until: number, now: number): Expiry {
  if (until === 0) return { days: 0, until };
  return { days: Math.max(1, Math.min(30, Math.round((until - now) / DAY_MS))), until };
}
