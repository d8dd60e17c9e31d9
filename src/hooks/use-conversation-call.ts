import { useIsFocused } from 'expo-router';
import { useEffect, useEffectEvent } from 'react';
import type { Did } from '@/lib/did';
import { callActions, useStartBlocked } from '@/services/call/device-store/call-store';
import type { CallRecord } from '@/services/chat/chat-records';

interface Options {
  peerDid: Did;
  /** Gets the reason why no call was started, in the user's language. */
  onRefused: (reason: string) => void;
}

/** Returns the function that calls the peer. */
export function useConversationCall({ peerDid, onRefused }: Options) {
  const startBlocked = useStartBlocked();
  // If the screen of a call already covers this one, that screen says why no new call was started.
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
