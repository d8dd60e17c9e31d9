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
  onMessage: () => void;
  /** With the tile that was pressed. Only where people can be called. */
  onCall?: ((tile: View | null) => void) | undefined;
  onSearch: () => void;
  /** With the whole bar. */
  onMore: (bar: View | null) => void;
}

/** What can be done with a person or a group, below their picture. */
export function ConversationActions({ conversationId: id, onCall, ...props }: Props) {
  const bar = useRef<View>(null);
  const callTile = useRef<View>(null);
  const isMuted = useIsMuted(id);
  return (
    <ActionBar ref={bar}>
      <ActionTile Icon={IconActMessage22} label="发消息" onPress={props.onMessage} />
      {onCall && (
        <ActionTile
          ref={callTile}
          Icon={IconActAvCall22}
          label="音视频"
          onPress={() => onCall(callTile.current)}
        />
      )}
      <ActionTile
        Icon={isMuted ? IconActBellSlash22 : IconActBell22}
        label={isMuted ? '取消静音' : '静音'}
        onPress={() => setConversationMuted(id, !isMuted)}
      />
      <ActionTile Icon={IconActSearch22} label="搜索" onPress={props.onSearch} />
      <ActionTile Icon={IconActMore22} label="更多" onPress={() => props.onMore(bar.current)} />
    </ActionBar>
  );
}
