import { useEffect, useEffectEvent } from 'react';
import { useT } from '@/i18n/i18n';
import {
  callActions,
  useCallState,
  usePermissionBlocked,
  useStartBlocked,
} from '@/services/call/store/call-store';
import type { CallRecord } from '@/services/chat/chat-records';

interface Options {
  peerDid: string;
  showToast: (text: string) => void;
  /** The microphone may not be used. */
  onNoPermission: () => void;
}

/** Calls the peer, and says why a call didn't start. */
export function useConversationCall({ peerDid, ...options }: Options) {
  const t = useT();
  const { phase } = useCallState();
  const startBlocked = useStartBlocked();
  const permissionBlocked = usePermissionBlocked();

  const explain = useEffectEvent(options.showToast);
  useEffect(() => {
    if (!startBlocked) return;
    explain(startBlocked);
    callActions.clearStartBlocked();
  }, [startBlocked]);

  const askPermission = useEffectEvent(options.onNoPermission);
  useEffect(() => {
    if (!permissionBlocked) return;
    askPermission();
    callActions.clearPermissionBlocked();
  }, [permissionBlocked]);

  return (media: CallRecord['mediaType']): void => {
    if (!peerDid) return;
    if (phase === 'idle') callActions.start(peerDid, media);
    else options.showToast(t('当前正在通话中'));
  };
}
