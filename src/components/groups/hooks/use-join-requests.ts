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
        const group = await getGroup(groupId);
        if (!isSeen || !group) return;
        if (!group.confirmJoin) return setCount(undefined);
        // The way to them shows at once.
        setCount((known) => known ?? 0);
        const { length } = await listGroupApplications(groupId);
        if (isSeen) setCount(length);
      }
      if (groupId) look().catch(logFailure('[group-info] 拉待审入群申请失败:'));
      return () => {
        isSeen = false;
      };
    }, [groupId]),
  );
  return count;
}
