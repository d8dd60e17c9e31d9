import { useIsFocused } from 'expo-router';
import { useEffect, useEffectEvent } from 'react';
import { callActions, useStartBlocked } from '@/services/call/store/call-store';
import type { CallRecord } from '@/services/chat/chat-records';

interface Options {
  peerDid: string;
  /** Says why there is no call, in the user's language. */
  onRefused: (reason: string) => void;
}

/** Calls the peer, or tells why there is no call. */
export function useConversationCall({ peerDid, onRefused }: Options) {
  const startBlocked = useStartBlocked();
  // The screen of a call that lies above says it itself.
  const isInFront = useIsFocused();

  const explain = useEffectEvent(onRefused);
  useEffect(() => {
    if (!startBlocked || !isInFront) return;
    explain(startBlocked);
    callActions.clearStartBlocked();
  }, [startBlocked, isInFront]);

  return (media: CallRecord['mediaType']): void => {
    if (peerDid) callActions.start(peerDid, media);
  };
}
