import { conversationSessionId } from '@/state/chats';
import { isPrefMuted, useConvPref } from '@/state/conv-prefs';
import { useEveryMinute } from './use-every-minute';

export function useIsMuted(conversationId: string): boolean {
  // A mute can expire. The React Compiler would keep the old result, because no value has changed.
  'use no memo';
  useEveryMinute();
  return isPrefMuted(useConvPref(conversationSessionId(conversationId) ?? ''));
}
