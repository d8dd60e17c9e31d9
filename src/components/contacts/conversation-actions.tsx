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
  /**
   * Called with the pressed tile, beside which a menu can be opened. Missing for private groups,
   * because they have no conferences.
   */
  onCall?: ((tile: View | null) => void) | undefined;
  onSearch: () => void;
  /**
   * Called when the last button is pressed. `bar` is the whole row of buttons, so that a menu can
   * open beside it.
   */
  onMore: (bar: View | null) => void;
}

/** The action buttons for a person or a group, below the picture. */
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
