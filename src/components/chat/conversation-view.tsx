import { type ComponentProps, type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AlbumPicker } from '@/components/attach/album-picker';
import { ConfirmSheet } from '@/components/ui/confirm-sheet';
import { BlurTarget, BlurTargetProvider } from '@/components/ui/glass-surface';
import { PermissionSheet } from '@/components/ui/permission-sheet';
import { Toast } from '@/components/ui/toast';
import { useKeyboard } from '@/hooks/use-keyboard';
import { FAILURE } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { lastingIdOf, latestOf } from '@/services/chat/messages/message-ids';
import { canTranslate } from '@/services/translation/translation-view';
import { ChatKeyboardGestureArea } from './chat-keyboard-gesture-area';
import { BAR_H, EMOJI_PAD_H, EXTRA_GAP } from './composer-layout';
import { ConversationComposer } from './conversation-composer';
import { ConversationMessageList } from './conversation-message-list';
import { ConversationMessageMenu } from './conversation-message-menu';
import type { useConversationPage } from './hooks/use-conversation-page';
import { MeasuredView } from './measured-view';
import { MessageTooLongDialog } from './message-too-long-dialog';
import { SelectActionBar } from './select-action-bar';
import { SelectTopBar } from './select-top-bar';

/** The gap between the composer and the newest message. */
const GAP = 8;

type Composer = ComponentProps<typeof ConversationComposer>;

interface Props extends Pick<Composer, 'field' | 'notice' | 'picker'> {
  page: ReturnType<typeof useConversationPage>;
  header: ReactNode;
  /** The height without the safe area above. */
  headerHeight: number;
  /** Shown below the header. */
  banner?: ReactNode;
  /** Replaces the composer while the user can't write here. */
  barrier?: ReactNode;
  onCall?: ComponentProps<typeof ConversationMessageList>['callBack'];
}

/** The screen of a conversation with one person or a group. */
export function ConversationView({ page, header, banner, barrier, onCall, ...props }: Props) {
  const { conversation, composer, selection, translation, contextOf, menu, showToast } = page;
  const { selectMode, selectedIds } = selection;
  const t = useT();
  const { top, bottom } = useSafeAreaInsets();
  const [composerHeight, setComposerHeight] = useState(BAR_H);
  /**
   * Ignores the height 0, which the composer has in a browser while another page covers this one.
   * Otherwise the messages would jump when the user comes back.
   */
  const noteComposerHeight = (height: number) => height > 0 && setComposerHeight(height);
  // The composer's panel is closed while something else takes the composer's place.
  const panel = selectMode || barrier ? null : composer.panel;
  const coveredBottom = useCoveredBottom(composerHeight, panel === 'emoji');

  const goOnTyping = useEffectEvent(composer.awaitTyping);
  useEffect(() => {
    if (selectMode) return () => goOnTyping();
  }, [selectMode]);

  return (
    <View style={styles.fill}>
      {selectMode ? (
        <SelectTopBar
          count={selectedIds.size}
          height={props.headerHeight}
          onCancel={selection.exit}
          topInset={top}
        />
      ) : (
        header
      )}
      {banner}
      <ChatKeyboardGestureArea
        height={composerHeight}
        bottomInset={bottom}
        enabled={!selectMode && panel === null && !composer.media.isRecording}
      >
        <BlurTargetProvider style={styles.fill}>
          <BlurTarget style={styles.fill}>
            <ConversationMessageList
              conversation={conversation}
              contextOf={contextOf}
              autoTranslate={translation.autoTranslate}
              translateAgain={composer.translateAgain}
              selectedIds={selectMode ? selectedIds : undefined}
              coveredBottom={coveredBottom}
              callBack={onCall}
              openMenu={page.openMenu}
              toggle={selection.toggle}
              onQuotedMissing={() => showToast(t('原消息不在当前范围'), FAILURE)}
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
          ) : barrier ? (
            <MeasuredView onHeight={noteComposerHeight} style={styles.barrier}>
              {barrier}
            </MeasuredView>
          ) : (
            <ConversationComposer
              composer={composer}
              authorOf={page.authorOf}
              field={props.field}
              notice={props.notice}
              picker={props.picker}
              onHeight={noteComposerHeight}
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
      <Toast {...page.toast} />
      <PermissionSheet
        visible={page.missingPermission !== undefined}
        scene={page.missingPermission ?? 'mic'}
        onDismiss={() => page.setMissingPermission(undefined)}
      />
      <Attachments page={page} visible={panel === 'attach'} />
      {menu && (
        <ConversationMessageMenu
          conversationId={conversation.id}
          target={menu}
          current={latestOf(conversation.messages, menu.message)}
          contextOf={contextOf}
          handlers={{
            ...(!barrier && { reply: composer.reply, edit: composer.edit }),
            fwd: (message) => selection.forward([message]),
            sel: (message) => selection.enter(lastingIdOf(message)),
            ...(canTranslate(menu.message) && { translate: translation.translate }),
          }}
          showToast={showToast}
          onClose={page.closeMenu}
        />
      )}
      <MessageTooLongDialog visible={composer.isTooLong} onReturn={composer.returnToLongText} />
    </View>
  );
}

function Attachments({ page, visible }: Pick<Props, 'page'> & { visible: boolean }) {
  const { composer, setMissingPermission } = page;
  const { media } = composer;
  const close = () => composer.showPanel('attach', false);
  const closeAnd =
    <Args extends unknown[]>(send: (...args: Args) => unknown) =>
    (...args: Args): void => {
      close();
      send(...args);
    };
  return (
    <AlbumPicker
      visible={visible}
      onClose={close}
      onSend={closeAnd(media.sendAlbum)}
      onCamera={closeAnd(media.sendFromCamera)}
      onSystemFile={closeAnd(media.sendDocument)}
      onSendRecentFile={closeAnd(composer.sendRecentFile)}
      onSendCard={closeAnd((did, name) => composer.sendCard({ did, name }))}
      onNoPermission={() => setMissingPermission('photos')}
    />
  );
}

/**
 * How much of the list's lower end is covered. The safe area is already part of the composer's
 * height, or of the emoji pad's while that is open.
 */
function useCoveredBottom(composerHeight: number, isEmojiOpen: boolean): number {
  const { bottom } = useSafeAreaInsets();
  const { keyboardHeight, keyboardShown } = useKeyboard();
  const pad = isEmojiOpen ? EMOJI_PAD_H + bottom : 0;
  const below = keyboardShown ? keyboardHeight - bottom + EXTRA_GAP : pad;
  return composerHeight + below + GAP;
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  barrier: { bottom: 0, left: 0, position: 'absolute', right: 0 },
});
