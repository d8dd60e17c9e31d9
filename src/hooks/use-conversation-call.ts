import { useIsFocused } from 'expo-router';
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
  // The screen of a call that lies above says it itself.
  const isInFront = useIsFocused();

  const explain = useEffectEvent(showToast);
  useEffect(() => {
    if (!startBlocked || !isInFront) return;
    explain(startBlocked);
    callActions.clearStartBlocked();
  }, [startBlocked, isInFront]);

  return (media: CallRecord['mediaType']): void => {
    if (peerDid) callActions.start(peerDid, media);
  };
}
