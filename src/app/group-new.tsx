import { router } from 'expo-router';
import { useState } from 'react';
import { changeFailure } from '@/components/groups/change-failure';
import { ContactPicker } from '@/components/groups/contact-picker';
import { Toast } from '@/components/ui/toast';
import { useRouteParams } from '@/hooks/use-route-params';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { bodyOf, type Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { addMembers } from '@/services/groups/group-ui-commands';
import { appendSystemMessage, useChatsLoaded, useConversation } from '@/state/chats';
import { useGroupMembers } from '@/state/groups';

/** Chooses the first members of a new group, or further members of an existing one. */
export default function GroupNewScreen() {
  const { addTo = '' } = useRouteParams<'addTo'>();
  const groupId = useConversation(addTo)?.groupId;
  const isLoaded = useChatsLoaded();
  if (groupId) return <Newcomers conversation={addTo} groupId={groupId} />;
  if (addTo && !isLoaded) return null;
  return (
    <ContactPicker
      title="选择成员"
      action="下一步"
      onDone={(picked) =>
        router.push({ pathname: '/group-new-meta', params: { dids: picked.join(',') } })
      }
    />
  );
}

function Newcomers({ conversation, groupId }: { conversation: string; groupId: string }) {
  const t = useT();
  const { whenInFront } = useFrontScreen();
  const members = useGroupMembers(groupId).filter(({ status }) => status === 'active');
  const [isBusy, setBusy] = useState(false);
  const [toast, showToast] = useToast();

  async function add(picked: readonly Did[]): Promise<void> {
    setBusy(true);
    try {
      await addMembers(groupId, picked);
      appendSystemMessage(conversation, t('已添加 {length} 名成员', { length: picked.length }));
      whenInFront(goBack);
    } catch (error) {
      // Members who were added before the failure are no longer offered, so the user can simply try
      // again.
      console.warn('[group-new] 添加成员失败:', messageOf(error));
      showToast(changeFailure(error), FAILURE);
      setBusy(false);
    }
  }

  return (
    <>
      <ContactPicker
        title="添加成员"
        action="添加"
        except={new Set(members.map(({ memberRef }) => bodyOf(memberRef)))}
        isBusy={isBusy}
        onDone={add}
      />
      <Toast {...toast} />
    </>
  );
}
