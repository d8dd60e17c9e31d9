import { useEffect, useEffectEvent } from 'react';
import { callActions, useStartBlocked } from '@/services/call/store/call-store';
import type { CallRecord } from '@/services/chat/chat-records';

interface Options {
  peerDid: string;
  showToast: (text: string) => void;
}

/** Calls the peer, and says why a call didn't start. */
export function useConversationCall({ peerDid, showToast }: Options) {
  const startBlocked = useStartBlocked();

  const explain = useEffectEvent(showToast);
  useEffect(() => {
    if (!startBlocked) return;
    explain(startBlocked);
    callActions.clearStartBlocked();
  }, [startBlocked]);

  return (media: CallRecord['mediaType']): void => {
    if (peerDid) callActions.start(peerDid, media);
  };
}
