import { useRef, useState } from 'react';
import { Animated, StyleSheet, type TextInput, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { EMOJI_PAD_H } from '@/components/chat/composer-layout';
import { EmojiPad } from '@/components/chat/emoji-pad';
import { IconChevronRight16, IconCloseThin20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { BlurTarget, BlurTargetProvider } from '@/components/ui/glass-surface';
import { PageLayer } from '@/components/ui/page-layer';
import { SheetGrabber } from '@/components/ui/sheet-grabber';
import { Toast } from '@/components/ui/toast';
import { useBackPress } from '@/hooks/use-back-press';
import { useKeyboard } from '@/hooks/use-keyboard';
import { useLockProofState } from '@/hooks/use-lock-proof-state';
import { useSheetDrag } from '@/hooks/use-sheet-drag';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { cutText } from '@/lib/cut-text';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { keyboard } from '@/platform/input/keyboard';
import { LISTS_PICTURES } from '@/platform/media/media-library';
import { Pressable } from '@/platform/views/pressable';
import { reselectMediaLibraryPermission } from '@/services/app-lock/system-ui';
import { CAPTION_MAX_LEN } from '@/services/chat/codecs/media-limits';
import type { Contact } from '@/services/contacts/contact-types';
import { nameForOthers } from '@/services/contacts/peer-profiles';
import type { AlbumItem } from '@/services/media/sending/media-outgoing-types';
import { C, R, S, T } from '@/theme/tokens';
import { AlbumGrid } from './album-grid';
import { AlbumMenu } from './album-menu';
import { type AttachTab, AttachTabs, CAPTION_H, CaptionBar, TABS_H } from './attach-bottom-bar';
import { ContactPickerView } from './contact-picker';
import { FilePickerView } from './file-picker';
import { SendCardSheet } from './send-card-sheet';
import { useAlbum } from './use-album';

const PANEL_SHARE = 0.92;
const DROP_SHARE = 0.26;

interface Props {
  visible: boolean;
  onClose: () => void;
  /** `items` are in the order in which the user picked them. The caption may be empty. */
  onSend: (items: AlbumItem[], caption: string) => void;
  onCamera: () => void;
  onSystemFile: () => void;
  /**
   * `payload` is the text of the earlier message with this file, so the file isn't uploaded again.
   */
  onSendRecentFile: (payload: string) => void;
  onSendCard: (did: Did, name: string) => void;
  onNoPermission: () => void;
}

const captions = new Map<string, string>();

/** The sheet for sending pictures and videos, files, or a contact's card. */
export const AlbumPicker = ({ visible, ...props }: Props) =>
  visible ? (
    <PageLayer opening="附件" onClose={props.onClose} style={styles.layer}>
      <AlbumPickerBody {...props} />
    </PageLayer>
  ) : null;

function AlbumPickerBody(props: Omit<Props, 'visible'>) {
  const { onClose, onSend, onNoPermission } = props;
  const { bottom } = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  const { keyboardHeight, keyboardShown } = useKeyboard();
  const [toast, showToast] = useToast();
  const album = useAlbum({
    ...{ onNoPermission, onSend },
    onProblem: (text) => showToast(text, FAILURE),
  });
  const [tab, setTab] = useState<AttachTab>('photo');
  const [isMenuOpen, setMenuOpen] = useState(false);
  const [isEmojiOpen, setEmojiOpen] = useState(false);
  const [caption = '', setCaption] = useLockProofState(captions);
  const captionField = useRef<TextInput>(null);
  const [card, setCard] = useState<Contact>();
  /**
   * How far the half-open sheet reaches below the screen's edge. The lists keep this height free at
   * their end, so that their last rows can be seen.
   */
  const [drop] = useState(Math.round(height * DROP_SHARE));
  const sheet = useSheetDrag({ drop, onClose });
  useBackPress(true, onClose);

  function goOnTyping(): void {
    if (keyboard.isAlwaysThere()) captionField.current?.focus();
  }

  const isPicking = album.picked.length > 0;
  const hasPad = isPicking && isEmojiOpen && !keyboardShown;
  useBackPress(hasPad, () => {
    setEmojiOpen(false);
    goOnTyping();
  });
  const barBottom = keyboardShown ? keyboardHeight : hasPad ? EMOJI_PAD_H + bottom : 0;
  const bottomInset = barBottom ? 0 : bottom;
  const cardName = card && nameForOthers(card.did);

  function changeTab(next: AttachTab): void {
    keyboard.dismiss();
    setMenuOpen(false);
    setTab(next);
  }

  const content = {
    photo: album.isGranted ? (
      <AlbumGrid
        assets={album.assets}
        picked={album.picked}
        isLoading={album.isLoading}
        bottomPadding={drop}
        onCamera={props.onCamera}
        onChoose={() =>
          reselectMediaLibraryPermission('chat').catch(logFailure('[album] 选择照片失败:'))
        }
        onToggle={album.toggle}
        onEndReached={album.loadMore}
        onScrolled={sheet.onScrolled}
      />
    ) : (
      <AppText style={styles.denied}>
        {album.isDenied ? '没有相册权限,去系统设置里打开后重试' : ''}
      </AppText>
    ),
    file: (
      <FilePickerView
        bottomPadding={drop}
        onBackToAlbum={() => changeTab('photo')}
        onSystemFile={props.onSystemFile}
        onSendRecentFile={props.onSendRecentFile}
      />
    ),
    contact: (
      <ContactPickerView
        bottomPadding={drop}
        indexBarShift={sheet.offset.interpolate({
          inputRange: [0, drop],
          outputRange: [0, -drop / 2],
        })}
        onPick={setCard}
        onSearchFocus={sheet.expand}
      />
    ),
  }[tab];

  return (
    <BlurTargetProvider style={styles.fill}>
      {/*
       * The backdrop must be next to the sheet and not inside it: the Tab key only reaches controls
       * in the element that contains the backdrop.
       */}
      <Backdrop onPress={onClose} style={styles.scrim} />
      <Animated.View
        style={[
          styles.panel,
          { height: height * PANEL_SHARE, transform: [{ translateY: sheet.offset }] },
        ]}
      >
        <BlurTarget
          style={[
            styles.fill,
            { paddingBottom: (keyboardHeight || bottom) + (isPicking ? CAPTION_H : TABS_H) },
          ]}
        >
          <View {...sheet.head} style={styles.head}>
            <SheetGrabber />
            <Header
              title={{ photo: album.album.title, file: '文件', contact: '联系人' }[tab]}
              isOwnTitle={tab !== 'photo' || album.album.kind !== 'album'}
              isMenuOpen={isMenuOpen}
              onClose={onClose}
              onToggleMenu={
                tab === 'photo' && LISTS_PICTURES ? () => setMenuOpen(!isMenuOpen) : undefined
              }
            />
          </View>
          <View style={styles.fill} {...(tab === 'photo' && sheet.list)}>
            {content}
          </View>
          {isMenuOpen && (
            <AlbumMenu
              albums={album.albums}
              onChoose={(chosen) => {
                setMenuOpen(false);
                album.choose(chosen);
              }}
              onClose={() => setMenuOpen(false)}
            />
          )}
        </BlurTarget>
      </Animated.View>
      <View style={[styles.bar, { bottom: barBottom }]}>
        {isPicking ? (
          <CaptionBar
            inputRef={captionField}
            caption={caption}
            bottomInset={bottomInset}
            emojiOpen={isEmojiOpen}
            onChange={setCaption}
            onEmojiOpenChange={setEmojiOpen}
            onFocus={() => {
              setEmojiOpen(false);
              sheet.expand();
            }}
            onSend={() => void album.send(caption)}
          />
        ) : (
          <AttachTabs active={tab} bottomInset={bottomInset} onChange={changeTab} />
        )}
      </View>
      <View style={styles.pad}>
        <EmojiPad
          visible={hasPad}
          onPick={(emoji) => {
            setCaption((text = '') => cutText(text + emoji, CAPTION_MAX_LEN));
            // On a computer the user can go on typing after picking an emoji. Focusing the text
            // field closes the emoji panel, so `setEmojiOpen` opens it again.
            goOnTyping();
            setEmojiOpen(true);
          }}
        />
      </View>
      <SendCardSheet
        did={card?.did ?? null}
        name={cardName}
        onCancel={() => setCard(undefined)}
        onConfirm={() => {
          setCard(undefined);
          if (card) props.onSendCard(card.did, cardName ?? '');
        }}
      />
      <Toast {...toast} />
    </BlurTargetProvider>
  );
}

interface HeaderProps {
  title: string;
  /**
   * Whether the title is a text of the app. The name of an album comes from the phone, and isn't
   * translated.
   */
  isOwnTitle: boolean;
  isMenuOpen: boolean;
  onClose: () => void;
  onToggleMenu?: () => void;
}

function Header({ title, isOwnTitle, isMenuOpen, onClose, onToggleMenu }: HeaderProps) {
  const t = useT();
  const text = (
    <AppText raw={!isOwnTitle} numberOfLines={1} role="heading" style={styles.title}>
      {title}
    </AppText>
  );
  return (
    <View style={styles.header}>
      <Pressable aria-label={t('关闭')} onPress={onClose} role="button" style={styles.close}>
        <IconCloseThin20 color={C.textSlate} />
      </Pressable>
      {onToggleMenu ? (
        <Pressable
          aria-expanded={isMenuOpen}
          hitSlop={8}
          onPress={onToggleMenu}
          role="button"
          style={styles.album}
        >
          {text}
          <View style={{ transform: [{ rotate: isMenuOpen ? '-90deg' : '90deg' }] }}>
            <IconChevronRight16 color={C.ink} />
          </View>
        </Pressable>
      ) : (
        text
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, overflow: 'hidden', zIndex: 120 },
  fill: { flex: 1 },
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(0, 0, 0, 0.5)' },
  panel: {
    backgroundColor: C.white,
    borderTopLeftRadius: R.xxl,
    borderTopRightRadius: R.xxl,
    bottom: 0,
    left: 0,
    overflow: 'hidden',
    position: 'absolute',
    right: 0,
  },
  /** Dragging with a mouse must not select the title's text. */
  head: { paddingTop: S.sm, userSelect: 'none' },
  header: { alignItems: 'center', height: 60, justifyContent: 'center', paddingHorizontal: 68 },
  close: {
    alignItems: 'center',
    backgroundColor: C.bgPage,
    borderRadius: R.pill,
    height: 44,
    justifyContent: 'center',
    left: S.lg,
    position: 'absolute',
    width: 44,
  },
  album: { alignItems: 'center', flexDirection: 'row', gap: S.xs, maxWidth: '100%' },
  title: { ...T.itemTitle, color: C.ink, flexShrink: 1 },
  denied: {
    ...T.caption,
    color: C.textTertiary,
    marginTop: 40,
    paddingHorizontal: S.xl,
    textAlign: 'center',
  },
  bar: { left: 0, position: 'absolute', right: 0 },
  pad: { bottom: 0, left: 0, position: 'absolute', right: 0 },
});
