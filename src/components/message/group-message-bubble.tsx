import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import { usePersonAvatar, usePersonName } from '@/hooks/use-person';
import { receivedDid } from '@/lib/received-values';
import { MenuArea } from '@/platform/views/menu-area';
import { Pressable } from '@/platform/views/pressable';
import {
  GROUP_NAME_COLOR,
  GROUP_NAME_GAP,
  GROUP_NAME_LH,
  GROUP_NAME_SIZE,
} from '@/theme/bubble-metrics';
import { C, FontFamily } from '@/theme/tokens';
import { MessageBubble, type MessageBubbleProps } from './message-bubble';

const AVATAR = 36;

export interface GroupMessageBubbleProps extends Omit<MessageBubbleProps, 'peerDid' | 'author'> {
  /** Without an avatar its room stays empty, so that all messages of one person are aligned. */
  showAvatar?: boolean;
  showName?: boolean;
  onAvatarPress?: () => void;
  onAvatarLongPress?: () => void;
  /** The user's own signing key in a private group. */
  selfSignPub?: string;
  selfPseudonym?: string;
}

/** A message in a group, together with its author. */
export function GroupMessageBubble({
  showAvatar = false,
  showName = false,
  onAvatarPress,
  onAvatarLongPress,
  selfSignPub,
  selfPseudonym,
  ...bubble
}: GroupMessageBubbleProps) {
  const { message, selfDid } = bubble;
  const { fromMe, undecryptable, senderDid } = message;
  const { did, signPub, pseudonym } = fromMe
    ? { did: selfDid, signPub: selfSignPub, pseudonym: selfPseudonym }
    : { did: senderDid, signPub: message.senderSignPub, pseudonym: message.pseudonym };
  // In a private group, the person behind a signing key must stay unknown, so not even their
  // profile is requested.
  const knownDid = signPub ? undefined : receivedDid(did);
  const avatar = usePersonAvatar(knownDid);
  const knownName = usePersonName(knownDid);
  const name = (signPub ? pseudonym : knownName) ?? '';

  // The user's own messages show no author, except in private groups or if they can't be decrypted.
  const isNamed = !fromMe || !!undecryptable || !!signPub;
  const author = isNamed
    ? {
        avatar: (
          <AvatarSlot label={name} onPress={onAvatarPress} onLongPress={onAvatarLongPress}>
            {showAvatar && <Avatar {...avatar} did={signPub ?? avatar.did} size={AVATAR} />}
          </AvatarSlot>
        ),
        name: showName && name !== '' && (
          <AppText raw numberOfLines={1} style={[styles.name, !!signPub && styles.pseudonym]}>
            {name}
          </AppText>
        ),
      }
    : {};
  return (
    <MessageBubble
      {...bubble}
      author={author}
      peerDid={senderDid || undefined}
      selfDid={selfSignPub ?? selfDid}
    />
  );
}

interface AvatarSlotProps {
  label: string;
  onPress?: () => void;
  onLongPress?: () => void;
  children: ReactNode;
}

function AvatarSlot({ label, onPress, onLongPress, children }: AvatarSlotProps) {
  if (!children || !(onPress || onLongPress)) return <View style={styles.slot}>{children}</View>;
  return (
    <MenuArea onMenu={onLongPress} isPressable={!!onPress} style={styles.slot}>
      <Pressable
        aria-label={label || undefined}
        delayLongPress={350}
        hitSlop={4}
        onLongPress={onLongPress}
        onPress={onPress}
        role={onPress ? 'button' : 'img'}
      >
        {children}
      </Pressable>
    </MenuArea>
  );
}

const styles = StyleSheet.create({
  slot: { alignSelf: 'flex-start', width: AVATAR },
  name: {
    color: GROUP_NAME_COLOR,
    fontSize: GROUP_NAME_SIZE,
    fontWeight: '500',
    lineHeight: GROUP_NAME_LH,
    marginBottom: GROUP_NAME_GAP,
  },
  pseudonym: {
    color: C.textSecondary,
    fontFamily: FontFamily.monoRegular,
    fontWeight: 'normal',
    lineHeight: 14.5,
  },
});
