import { router } from 'expo-router';
import { useEffect, useRef, useState } from 'react';
import { INVALID_INVITE } from '@/components/groups/show-join-failure';
import { useIsOpen } from '@/hooks/use-is-open';
import { useT } from '@/i18n/i18n';
import { scannedDid } from '@/lib/contacts/contact-card-link';
import { bodyOf, type Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { useFrontScreen } from '@/navigation/front-screen';
import { showAlert } from '@/platform/alert';
import { parseGroupInvite } from '@/services/groups/group-invite-qr';
import type { GroupInvitation } from '@/services/groups/invites/create-group-invite-join';
import {
  existingInviteConversation,
  prepareGroupInvite,
} from '@/services/groups/invites/group-invite-join';
import { isInviteInvalidError } from '@/services/groups/invites/invite-errors';
import { parsePrivacyInvite } from '@/services/groups/privacy/privacy-invite-link';
import type { ServiceError } from '@/services/http/service-error';
import { addConversation, authSnapshot } from '@/state/chats';
import { contactsReady, isContact } from '@/state/contacts';
import {
  closeGroupInvitePreview,
  getGroupInvitePreview,
  subscribeGroupInvitePreview,
} from '@/state/group-invite-preview';
import { getMyGroup } from '@/state/groups';

/**
 * A code that the user has declined is accepted again once the camera hasn't seen it for this long.
 */
const LOST_MS = 1500;

export const leaveScanner = (): void => router.replace('/contact-add');

/** Decides where a scanned code leads: to a group or to a person. */
export function useContactScan() {
  const t = useT();
  const [stranger, setStranger] = useState<{ did: Did; rescan: () => void }>();
  const isOpen = useIsOpen();
  // If a call covers the scanner, the page that the code leads to opens only after the call.
  const { whenInFront } = useFrontScreen();
  const closePreview = useRef(() => {});
  const declined = useRef({ text: '', seenAt: 0 });
  useEffect(() => () => closePreview.current(), []);

  function fail(title: string, message: string, rescan: () => void): void {
    showAlert(t(title), t(message), [
      { label: t('重试'), onPress: rescan },
      // In older browsers the Back button closes the page, but not the dialog above it.
      { label: t('返回'), onPress: () => isOpen() && leaveScanner(), leadsBack: true },
    ]);
  }

  function isStillDeclined(text: string): boolean {
    const { text: last, seenAt } = declined.current;
    if (text !== last || Date.now() - seenAt > LOST_MS) return false;
    declined.current.seenAt = Date.now();
    return true;
  }

  async function openGroupInvite(
    invitation: GroupInvitation,
    text: string,
    rescan: () => void,
  ): Promise<void> {
    try {
      // The conversation of the group in the invitation, if the user is already a member.
      const id =
        getMyGroup(invitation.gid) &&
        (await existingInviteConversation(invitation, authSnapshot().did));
      if (!isOpen()) return;
      if (id) return whenInFront(() => router.replace({ pathname: '/group/[id]', params: { id } }));
      const outcome = await prepareGroupInvite(invitation, { isActive: isOpen });
      if (!isOpen() || outcome === 'cancelled') return;
      if (outcome === 'preview') {
        closePreview.current = followPreview(() => {
          declined.current = { text, seenAt: Date.now() };
          rescan();
        });
      } else if (outcome === 'approval') {
        const { gid, ver } = invitation;
        const params = { gid, ver: String(ver) };
        whenInFront(() => router.replace({ pathname: '/group-join', params }));
      } else fail('无法加入', INVALID_INVITE, rescan);
    } catch (error) {
      const { code, status } = Object(error) as Partial<ServiceError>;
      console.warn('[contact-scan] 群邀请预览失败:', { code, status, message: messageOf(error) });
      if (isOpen()) fail('无法加入', refusal(error), rescan);
    }
  }

  async function openPerson(did: Did, resume: () => void): Promise<void> {
    // Until the contacts have been loaded, everybody would look like a stranger.
    await contactsReady();
    if (!isOpen()) return;
    if (bodyOf(did) === bodyOf(authSnapshot().did)) {
      fail('添加联系人', '不能添加自己', resume);
      return;
    }
    if (isContact(did)) {
      const params = { id: addConversation(did) };
      whenInFront(() => router.replace({ pathname: '/contact/[id]', params }));
      return;
    }
    const rescan = () => {
      setStranger(undefined);
      resume();
    };
    setStranger({ did, rescan });
  }

  return {
    stranger,

    onCode(text: string, resume: () => void): void {
      if (isStillDeclined(text)) {
        resume();
        return;
      }
      const invitation = scannedInvitation(text);
      const did = scannedDid(text);
      if (invitation) void openGroupInvite(invitation, text, resume);
      else if (!did) fail('二维码无效', INVALID_CARD, resume);
      else void openPerson(did, resume);
    },
  };
}

const INVALID_CARD = '这不是有效的联系人名片二维码。请对准对方「名片」页的二维码重试。';

function scannedInvitation(text: string): GroupInvitation | null {
  const closed = parsePrivacyInvite(text);
  if (closed) return { gid: closed.gid, ver: closed.ver, name: closed.name, link: text };
  const open = parseGroupInvite(text);
  return open && { ...open, ver: Number(open.ver) };
}

const refusal = (error: unknown): string =>
  isInviteInvalidError(error) ? INVALID_INVITE : '网络错误，请重试';

/**
 * Calls `onGone` when the group invitation that is on the screen now has been closed. Returns a
 * function that closes it without calling `onGone`.
 */
function followPreview(onGone: () => void): () => void {
  const preview = getGroupInvitePreview();
  const stop = subscribeGroupInvitePreview(() => {
    if (getGroupInvitePreview() === preview) return;
    stop();
    onGone();
  });
  return () => {
    stop();
    if (preview && getGroupInvitePreview() === preview) closeGroupInvitePreview();
  };
}
