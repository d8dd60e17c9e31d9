import { useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { logFailure } from '@/lib/errors';
import { listGroupApplications } from '@/services/groups/normal/normal-group-service';
import { getGroup } from '@/services/groups/requests/group-requests';

/**
 * Number of people who wait for the owner's approval, updated whenever the screen comes to the
 * front. Undefined until it is known, and if nobody waits and new members need no approval. Nothing
 * is loaded for an empty id.
 */
export function useJoinRequests(groupId: string): number | undefined {
  const [count, setCount] = useState<number>();
  useFocusEffect(
    useCallback(() => {
      let isSeen = true;
      async function look() {
        const group = await getGroup(groupId, { foreground: true });
        if (!isSeen || !group) return;
        // Begins with 0, so that the row for join requests shows before they are counted.
        if (group.confirmJoin) setCount((known) => known ?? 0);
        const { length } = await listGroupApplications(groupId);
        // People who applied while approval was required still wait after it was switched off.
        if (isSeen) setCount(group.confirmJoin || length > 0 ? length : undefined);
      }
      if (groupId) look().catch(logFailure('[group-info] 拉待审入群申请失败:'));
      return () => {
        isSeen = false;
      };
    }, [groupId]),
  );
  return count;
}
