import { useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { messageOf } from '@/lib/errors';
import type {
  GroupInviteRequest,
  LoadedGroupInvite,
} from '@/services/groups/invites/create-group-invite-loader';
import { loadGroupInvite } from '@/services/groups/invites/group-invite-loader';

const PATIENCE_MS = 20_000;

type Load = { status: 'loading' | 'error' } | { status: 'ready'; invite: LoadedGroupInvite };

/** Loads a group's invite each time the screen comes to the front. */
export function useGroupInvite({ groupId, selfDid, isPrivate, name }: GroupInviteRequest) {
  const [load, setLoad] = useState<Load>({ status: 'loading' });
  const [attempt, setAttempt] = useState(0);

  useFocusEffect(
    useCallback(() => {
      const leaving = new AbortController();
      const fail = (details: object) => {
        console.warn('[group-invite] load failed', { groupId, isPrivate, attempt, ...details });
        setLoad({ status: 'error' });
        leaving.abort();
      };
      const timer = setTimeout(() => fail({ code: 'TIMEOUT' }), PATIENCE_MS);

      setLoad({ status: 'loading' });
      loadGroupInvite({ groupId, selfDid, isPrivate, name }, leaving.signal)
        .then(
          (invite) => {
            if (!leaving.signal.aborted) setLoad({ status: 'ready', invite });
          },
          (error) => {
            if (!leaving.signal.aborted) fail({ message: messageOf(error) });
          },
        )
        .finally(() => clearTimeout(timer));
      return () => {
        clearTimeout(timer);
        leaving.abort();
      };
    }, [groupId, selfDid, isPrivate, name, attempt]),
  );

  return {
    invite: load.status === 'ready' ? load.invite : undefined,
    hasFailed: load.status === 'error',
    reload: () => setAttempt((before) => before + 1),
  };
}
