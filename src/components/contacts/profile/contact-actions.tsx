import { router } from 'expo-router';
import { useRef } from 'react';
import type { View } from 'react-native';
import {
  IconActAvCall22,
  IconActBell22,
  IconActBellSlash22,
  IconActMessage22,
  IconActMore22,
  IconActSearch22,
} from '@/components/icons';
import { ActionBar, ActionTile } from '@/components/ui/action-tiles';
import { useIsMuted } from '@/hooks/use-is-muted';
import { setConversationMuted } from '@/state/chats';

interface Props {
  conversationId: string;
  /** With the tile that was pressed. */
  onCall: (tile: View | null) => void;
  onSearch: () => void;
  /** With the whole bar. */
  onMore: (bar: View | null) => void;
}

export function ContactActions({ conversationId: id, onCall, onSearch, onMore }: Props) {
  const bar = useRef<View>(null);
  const callTile = useRef<View>(null);
  const isMuted = useIsMuted(id);
  return (
    <ActionBar ref={bar}>
      <ActionTile
        Icon={IconActMessage22}
        label="发消息"
        onPress={() => router.push({ pathname: '/chat/[id]', params: { id } })}
      />
      <ActionTile
        ref={callTile}
        Icon={IconActAvCall22}
        label="音视频"
        onPress={() => onCall(callTile.current)}
      />
      <ActionTile
        Icon={isMuted ? IconActBellSlash22 : IconActBell22}
        label={isMuted ? '取消静音' : '静音'}
        onPress={() => setConversationMuted(id, !isMuted)}
      />
      <ActionTile Icon={IconActSearch22} label="搜索" onPress={onSearch} />
      <ActionTile Icon={IconActMore22} label="更多" onPress={() => onMore(bar.current)} />
    </ActionBar>
  );
}
