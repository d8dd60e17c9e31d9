import { useEffect, useSyncExternalStore } from 'react';
import {
  getMySignPubHex,
  hydrateMySignPub,
  subscribePrivacySignPub,
} from '@/services/groups/privacy/privacy-gk';
import { useAuth } from '@/state/chats';

/** By which the members of a private group know the user. Null until it was read, and without an id. */
export function useMySignPub(privateGroupId = ''): string | null {
  const { did } = useAuth();
  const isAsked = !!did && !!privateGroupId;

  useEffect(() => {
    if (isAsked) void hydrateMySignPub(did, privateGroupId);
  }, [isAsked, did, privateGroupId]);

  return useSyncExternalStore(subscribePrivacySignPub, () =>
    isAsked ? getMySignPubHex(did, privateGroupId) : null,
  );
}
