import { router } from 'expo-router';
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AlbumPicker } from '@/components/attach/album-picker';
import { ChatKeyboardGestureArea } from '@/components/chat/chat-keyboard-gesture-area';
import { BAR_H, EMOJI_PAD_H, EXTRA_GAP } from '@/components/chat/composer-layout';
import { isDirect, StrangerBanner, UnblockBar } from '@/components/chat/conversation-banners';
import { ConversationComposer } from '@/components/chat/conversation-composer';
import { ConversationHeader, HEADER_H } from '@/components/chat/conversation-header';
import { ConversationMessageList } from '@/components/chat/conversation-message-list';
import {
  ConversationMessageMenu,
  type MenuTarget,
} from '@/components/chat/conversation-message-menu';
import { useConversationComposer } from '@/components/chat/hooks/use-conversation-composer';
import { useMessageContext } from '@/components/chat/hooks/use-message-context';
import { useOpenConversation } from '@/components/chat/hooks/use-open-conversation';
import { useSelectedMessages } from '@/components/chat/hooks/use-selected-messages';
import { MessageTooLongDialog } from '@/components/chat/message-too-long-dialog';
import { SelectActionBar } from '@/components/chat/select-action-bar';
import { SelectTopBar } from '@/components/chat/select-top-bar';
import { useMessageTranslation } from '@/components/translation/use-message-translation';
import { ConfirmSheet } from '@/components/ui/confirm-sheet';
import { BlurTarget, BlurTargetProvider } from '@/components/ui/glass-surface';
import type { PermissionScene } from '@/components/ui/permission-copy';
import { PermissionSheet } from '@/components/ui/permission-sheet';
import { ScreenMessage } from '@/components/ui/screen';
import { Toast } from '@/components/ui/toast';
import { useConversationCall } from '@/hooks/use-conversation-call';
import { useKeyboard } from '@/hooks/use-keyboard';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { keyboard } from '@/platform/input/keyboard';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { useChatsLoaded } from '@/state/chats';
import { unblockPeer, useContact } from '@/state/contacts';

/** Between the composer and the newest message. */
const GAP = 8;

/** The messages with one person. */
export default function ConversationScreen() {
  const conversation = useRouteConversation();
  const isLoaded = useChatsLoaded();
  const t = useT();
  // What is written before that lives in memory only, and would be lost with the app.
  if (!isLoaded) return null;
  if (!conversation) return <ScreenMessage>{t('会话不存在')}</ScreenMessage>;
  // The address can change in place: what was written to one person must not go to the next.
  return <ConversationPage key={conversation.id} conversation={conversation} />;
}

function ConversationPage({ conversation }: { conversation: Conversation }) {
  const { id, did: peerDid } = conversation;
  const t = useT();
  const { top, bottom } = useSafeAreaInsets();
  const isBlocked = useContact(peerDid)?.state === 'blocked' && isDirect(conversation);
  const [toast, showToast] = useToast();
  const [missingPermission, setMissingPermission] = useState<PermissionScene>();
  const [menu, setMenu] = useState<MenuTarget | null>(null);
  const [composerHeight, setComposerHeight] = useState(BAR_H);
  const selection = useSelectedMessages({
    ...{ conversation, showToast },
    onForward() {
      setMenu(null);
      router.push({ pathname: '/group-invite-forward', params: { forward: '1' } });
    },
  });
  const { selectMode, selectedIds } = selection;

  const onTooLongToTranslate = () => showToast(t('文本过长，需设置第三方翻译'), FAILURE);
  const translation = useMessageTranslation(onTooLongToTranslate);
  const { peerName, authorOf, contextOf } = useMessageContext(conversation, translation);
  const composer = useConversationComposer({
    ...{ conversation, authorOf, translation, onTooLongToTranslate, showToast },
  });
  const call = useConversationCall({
    ...{ peerDid, showToast },
    onNoPermission: () => setMissingPermission('mic'),
  });
  const coveredBottom = useCoveredBottom(composerHeight, composer.panel === 'emoji');
  useOpenConversation(conversation, composer.awaitTyping);

  function unblock(): void {
    unblockPeer(peerDid);
    showToast(t('已解除屏蔽 · 不会自动恢复好友关系'), { duration: 2600 });
  }

  /** The menu lies above a copy of the pressed row, so it has to know its place. */
  function openMenu(message: ChatMessage, row: View | null): void {
    keyboard.dismiss();
    if (!row) setMenu({ message, anchor: null });
    row?.measureInWindow((x, y, width, height) =>
      setMenu({ message, anchor: { x, y, width, height } }),
    );
  }

  function closeMenu(): void {
    setMenu(null);
    composer.awaitTyping();
  }

  return (
    <View style={styles.fill}>
      {selectMode ? (
        <SelectTopBar
          count={selectedIds.size}
          height={HEADER_H}
          onCancel={selection.exit}
          topInset={top}
        />
      ) : (
        <ConversationHeader conversation={conversation} name={peerName} onCall={call} />
      )}
      <StrangerBanner conversation={conversation} />
      <ChatKeyboardGestureArea
        height={composerHeight}
        bottomInset={bottom}
        enabled={!selectMode && composer.panel === null}
      >
        <BlurTargetProvider style={styles.fill}>
          <BlurTarget style={styles.fill}>
            <ConversationMessageList
              conversation={conversation}
              contextOf={contextOf}
              autoTranslate={translation.autoTranslate}
              selectedIds={selectMode ? selectedIds : undefined}
              coveredBottom={coveredBottom}
              callBack={call}
              openMenu={openMenu}
              toggle={selection.toggle}
              onQuotedMissing={() => showToast(t('原消息不在当前范围'))}
            />
          </BlurTarget>
          {selectMode ? (
            <SelectActionBar
              absolute
              bottomInset={bottom}
              count={selectedIds.size}
              onDelete={selection.askToDelete}
              onForward={selection.forwardSelected}
            />
          ) : isBlocked ? (
            <UnblockBar onUnblock={unblock} />
          ) : (
            <ConversationComposer
              composer={composer}
              authorOf={authorOf}
              translatePrefs={translation.prefs}
              onHeight={setComposerHeight}
            />
          )}
        </BlurTargetProvider>
      </ChatKeyboardGestureArea>

      <ConfirmSheet
        visible={selection.isDeleting}
        confirmLabel={t('删除')}
        onCancel={selection.keep}
        onConfirm={selection.deleteSelected}
      />
      <Toast {...toast} />
      <PermissionSheet
        visible={missingPermission !== undefined}
        scene={missingPermission ?? 'mic'}
        onDismiss={() => setMissingPermission(undefined)}
      />
      <AlbumPicker
        visible={composer.panel === 'attach'}
        onClose={() => composer.showPanel('attach', false)}
        onSendCard={(did, name) => composer.sendCard({ did, name })}
      />
      {menu && (
        <ConversationMessageMenu
          conversationId={id}
          target={menu}
          contextOf={contextOf}
          handlers={{
            reply: composer.reply,
            edit: composer.edit,
            fwd: (message) => selection.forward([message]),
            sel: (message) => selection.enter(message.id),
            ...(translation.prefs && {
              translate: (message: ChatMessage) => translation.translate(message.id, message.text),
            }),
          }}
          showToast={showToast}
          onClose={closeMenu}
        />
      )}
      <MessageTooLongDialog visible={composer.isTooLong} onReturn={composer.returnToLongText} />
    </View>
  );
}

/** How much of the messages' lower end is covered. */
function useCoveredBottom(composerHeight: number, isEmojiOpen: boolean): number {
  const { bottom } = useSafeAreaInsets();
  const { keyboardHeight, keyboardShown } = useKeyboard();
  const below = keyboardShown
    ? keyboardHeight + EXTRA_GAP
    : (isEmojiOpen ? EMOJI_PAD_H : 0) + bottom;
  return composerHeight + below + GAP;
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
