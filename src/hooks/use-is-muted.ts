import { conversationSessionId } from '@/state/chats';
import { isPrefMuted, useConvPref } from '@/state/conv-prefs';
import { useEveryMinute } from './use-every-minute';

/** Whether messages of the conversation stay silent. */
export function useIsMuted(conversationId: string): boolean {
  // A mute may end by itself, which the compiler doesn't see.
  'use no memo';
  useEveryMinute();
  return isPrefMuted(useConvPref(conversationSessionId(conversationId) ?? ''));
}
