import { useEffect, useSyncExternalStore } from 'react';
import {
  getMySignPubHex,
  hydrateMySignPub,
  subscribePrivacySignPub,
} from '@/services/groups/privacy/privacy-gk';
import { useAuth } from '@/state/chats';

/**
 * The public key by which members of a private group know the user. `null` until it has been read,
 * and if no group is given.
 */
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
