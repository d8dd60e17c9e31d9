import { router } from 'expo-router';
import type { ReactNode } from 'react';
import { usePersonName } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { formatListTime } from '@/lib/time-format';
import type { MessageSearchHit } from '@/services/chat/chat-records';
import { requestLocate } from '@/state/chats';
import { GlobalSearchRow } from './search-rows';

interface Props {
  hit: MessageSearchHit;
  keyword: string;
  /** The conversation's avatar. */
  avatar: ReactNode;
  /**
   * The conversation's name, shown for messages that don't name their author, as in a chat between
   * two.
   */
  fallbackName: string;
  isGroup: boolean;
}

/** A message that was found. A press closes the search and opens the message. */
export function HitRow({ hit, keyword, avatar, fallbackName, isGroup }: Props) {
  const t = useT();
  const { convId, id, sender, pseudonym, fromMe, searchText, isFile, ts } = hit;
  const author = usePersonName(sender) || pseudonym || fallbackName;

  function open(): void {
    requestLocate(convId, id);
    if (router.canDismiss()) router.dismissAll();
    router.push({ pathname: isGroup ? '/group/[id]' : '/chat/[id]', params: { id: convId } });
  }

  return (
    <GlobalSearchRow
      avatar={avatar}
      title={fromMe ? t('我') : author}
      subtitle={searchText}
      highlight={keyword}
      isFile={isFile}
      trailing={formatListTime(ts)}
      onPress={open}
    />
  );
}
