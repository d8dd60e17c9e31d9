import { useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { logFailure } from '@/lib/errors';
import { listGroupApplications } from '@/services/groups/normal/normal-group-service';
import { getGroup } from '@/services/groups/requests/group-requests';

/**
 * How many people wait for the owner to let them in, as of when the screen was last seen. Undefined:
 * nobody has to ask. With an empty id nothing is looked up.
 */
export function useJoinRequests(groupId: string): number | undefined {
  const [count, setCount] = useState<number>();
  useFocusEffect(
    useCallback(() => {
      let isSeen = true;
      async function look() {
        const group = await getGroup(groupId, { foreground: true });
        if (!isSeen || !group) return;
        // The way to them shows at once.
        if (group.confirmJoin) setCount((known) => known ?? 0);
        const { length } = await listGroupApplications(groupId);
        // Those who asked while they had to go on waiting afterwards.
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
