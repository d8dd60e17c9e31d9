import { router, useNavigation } from 'expo-router';
import { type ReactNode, useState } from 'react';
import { Animated, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AV_MENU_GAP, AvCallMenu } from '@/components/contacts/av-call-menu';
import { AvatarLightbox } from '@/components/contacts/avatar-lightbox';
import { ConversationActions } from '@/components/contacts/conversation-actions';
import { ContactChatSearch } from '@/components/contacts/profile/contact-chat-search';
import { ContactMoreMenu } from '@/components/contacts/profile/contact-more-menu';
import {
  ContactInfoCard,
  ContactRelationCard,
} from '@/components/contacts/profile/contact-profile-cards';
import {
  ContactProfileHeader,
  ProfileMiniBar,
} from '@/components/contacts/profile/contact-profile-header';
import { ContactRemarkEditor } from '@/components/contacts/profile/contact-remark-editor';
import type { LightboxOrigin } from '@/components/contacts/profile/lightbox-geometry';
import {
  COLLAPSE,
  type ProfileMotion,
  useProfileMotion,
} from '@/components/contacts/profile/profile-motion';
import { useFreshCard } from '@/components/contacts/use-fresh-card';
import { requireGroupMembership } from '@/components/groups/group-membership-gate';
import { ConfirmSheet } from '@/components/ui/confirm-sheet';
import { Screen, ScreenMessageText } from '@/components/ui/screen';
import { SettingsCard, SettingsRow } from '@/components/ui/settings-card';
import { Toast } from '@/components/ui/toast';
import { useConversationCall } from '@/hooks/use-conversation-call';
import { usePageLayer } from '@/hooks/use-page-layer';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { type ContactProfile, contactProfile } from '@/lib/contacts/contact-profile';
import { logFailure } from '@/lib/errors';
import { goBack } from '@/navigation/go-back';
import { copyText } from '@/platform/clipboard';
import { useCachedAvatarUri } from '@/services/avatar/avatar-display-cache';
import type { Conversation } from '@/services/chat/chat-records';
import { getPeerCard } from '@/services/contacts/peer-profiles';
import { requestLocate, updateRemark, useAuth, useChatsLoaded } from '@/state/chats';
import { blockPeer, unblockPeer, updateContactIdentity, useContact } from '@/state/contacts';
import { C, S } from '@/theme/tokens';

export default requireGroupMembership(ContactInfoScreen, 'sourceGroupConversation');

/** A person's profile, with all actions for this person. */
function ContactInfoScreen() {
  const conversation = useRouteConversation();
  const { did: own } = useAuth();
  const isLoaded = useChatsLoaded();
  if (!conversation) {
    return (
      <Screen title="">{isLoaded && <ScreenMessageText>联系人不存在</ScreenMessageText>}</Screen>
    );
  }
  // The key closes an open editor when another contact is shown or another identity signs in.
  // Otherwise its text could be saved for the wrong person.
  return <Profile key={`${own} ${conversation.did}`} conversation={conversation} />;
}

type Overlay =
  | { kind: 'edit' | 'search' | 'block' }
  | { kind: 'more'; top: number }
  | { kind: 'call'; top: number; left: number }
  | { kind: 'picture'; origin: LightboxOrigin | null };

function Profile({ conversation }: { conversation: Conversation }) {
  const { id, did } = conversation;
  const t = useT();
  const profile = contactProfile(did, useContact(did), useFreshCard(did));
  const uri = useCachedAvatarUri(profile.avatarRef, 'user', did);
  const motion = useProfileMotion();
  const { layer, locate } = usePageLayer();
  const [overlay, setOverlay] = useState<Overlay>();
  const [toast, showToast] = useToast();
  const tell = (text: string, kind?: 'err') => showToast(text, { kind, duration: TOAST_MS });

  const copy = (text: string, label: string) =>
    void copyText(text).then(
      () => tell(t('已复制{label}', { label })),
      logFailure('[contacts] 复制失败:'),
    );

  function unblock(): void {
    unblockPeer(did);
    tell('已解除屏蔽');
  }

  return (
    <View ref={layer} style={styles.page}>
      <ProfileScroll motion={motion}>
        <ContactProfileHeader
          did={did}
          profile={profile}
          uri={uri}
          motion={motion}
          onEdit={profile.relation === 'contact' ? () => setOverlay({ kind: 'edit' }) : undefined}
          onOpenPicture={(picture) =>
            locate(picture, (box) =>
              setOverlay({ kind: 'picture', origin: box.width > 0 && box.height > 0 ? box : null }),
            )
          }
        />
        <Animated.View style={[styles.cards, { transform: [{ translateY: motion.stretch }] }]}>
          <ConversationActions
            conversationId={id}
            onMessage={() => router.push({ pathname: '/chat/[id]', params: { id } })}
            onCall={(tile) =>
              locate(tile, ({ x, y, height }) =>
                setOverlay({ kind: 'call', top: y + height + AV_MENU_GAP, left: x }),
              )
            }
            onSearch={() => setOverlay({ kind: 'search' })}
            onMore={(bar) =>
              locate(bar, ({ y, height }) => setOverlay({ kind: 'more', top: y + height - 2 }))
            }
          />
          <ContactInfoCard did={did} profile={profile} onCopy={copy} />
          <SettingsCard>
            <SettingsRow
              label="媒体文件"
              chevron
              last
              onPress={() => router.push({ pathname: '/media-hub', params: { convId: id } })}
            />
          </SettingsCard>
          <ContactRelationCard
            relation={profile.relation}
            onAdd={() => router.push({ pathname: '/contact-confirm', params: { did } })}
            onBlock={() => setOverlay({ kind: 'block' })}
            onUnblock={unblock}
          />
        </Animated.View>
      </ProfileScroll>
      <ProfileMiniBar did={did} profile={profile} motion={motion} />
      <Overlays
        conversation={conversation}
        profile={profile}
        uri={uri}
        overlay={overlay}
        onChange={setOverlay}
        tell={tell}
      />
      <Toast {...toast} />
    </View>
  );
}

/** The content is always long enough for the header to collapse completely. */
function ProfileScroll({ motion, children }: { motion: ProfileMotion; children: ReactNode }) {
  const { bottom } = useSafeAreaInsets();
  const [height, setHeight] = useState(useWindowDimensions().height);
  return (
    <Animated.ScrollView
      {...motion.scrollProps}
      onLayout={({ nativeEvent: { layout } }) => setHeight(layout.height)}
      contentContainerStyle={{ minHeight: height + COLLAPSE, paddingBottom: S.xl + bottom }}
    >
      {children}
    </Animated.ScrollView>
  );
}

interface OverlaysProps {
  conversation: Conversation;
  profile: ContactProfile;
  uri: string | null;
  overlay?: Overlay;
  onChange: (overlay?: Overlay) => void;
  tell: (text: string, kind?: 'err') => void;
}

/** The menu, editor or dialog that is open above the page. Only one can be open at a time. */
function Overlays({ conversation, profile, uri, overlay, onChange, tell }: OverlaysProps) {
  const { id, did } = conversation;
  const { title, subtitle, remark, nickname } = profile;
  const t = useT();
  const isAboveChat = useIsAboveChat(id);
  const close = () => onChange(undefined);
  /**
   * Clears the name that is stored with the conversation. It may be a copy of an earlier remark,
   * and would be shown if the contact has no other name.
   */
  const forgetRemark = () => updateRemark(id, '');
  const call = useConversationCall({ peerDid: did, onRefused: (reason) => tell(reason, 'err') });

  switch (overlay?.kind) {
    case 'picture':
      return (
        <AvatarLightbox
          did={did}
          uri={uri}
          name={title}
          sub={subtitle}
          origin={overlay.origin}
          onClose={close}
        />
      );
    case 'edit':
      return (
        <ContactRemarkEditor
          did={did}
          remark={remark}
          onClose={close}
          onSaved={() => {
            forgetRemark();
            close();
            tell('备注已保存');
          }}
          onRemoved={() => {
            forgetRemark();
            goBack();
          }}
          onFailed={() => tell('操作失败，请重试', 'err')}
        />
      );
    case 'call':
      return (
        <AvCallMenu
          top={overlay.top}
          left={overlay.left}
          onClose={close}
          onPick={(media) => {
            close();
            call(media);
          }}
        />
      );
    case 'more':
      return (
        <ContactMoreMenu
          top={overlay.top}
          onClose={close}
          onBlock={() => onChange({ kind: 'block' })}
        />
      );
    case 'block':
      return (
        <ConfirmSheet
          visible
          message={t('屏蔽后将不再收到 {who} 的消息', { who: remark || nickname || t('TA') })}
          confirmLabel={t('屏蔽 {name}', { name: title })}
          onCancel={close}
          onConfirm={() => {
            blockPeer(did);
            // Blocking a stranger creates a contact record. The names that are already known are
            // stored in it, otherwise only the DID would be shown.
            updateContactIdentity(did, getPeerCard(did) ?? {});
            close();
            tell('已屏蔽 · 对方消息不会送达给你（对方无感知）');
          }}
        />
      );
    case 'search':
      return (
        <ContactChatSearch
          conversation={conversation}
          name={title}
          onClose={close}
          onPick={(hit) => {
            requestLocate(id, hit.id);
            if (isAboveChat()) goBack();
            else router.replace({ pathname: '/chat/[id]', params: { id } });
          }}
        />
      );
    default:
      return null;
  }
}

interface PageStack {
  index: number;
  routes: { name: string; params?: { id?: string } }[];
}

/**
 * Returns whether the previous page is this conversation. A profile can also be opened from groups,
 * cards and searches.
 */
function useIsAboveChat(id: string): () => boolean {
  const navigation = useNavigation<{ getState(): PageStack }>();
  return () => {
    const { routes, index } = navigation.getState();
    const below = routes[index - 1];
    return below?.name === 'chat/[id]' && below.params?.id === id;
  };
}

const TOAST_MS = 2400;

const styles = StyleSheet.create({
  page: { backgroundColor: C.bgPage, flex: 1 },
  cards: { gap: S.md, paddingHorizontal: S.lg, paddingTop: S.md },
});
