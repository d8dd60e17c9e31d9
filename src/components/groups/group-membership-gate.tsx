import { router, useFocusEffect } from 'expo-router';
import { type ComponentType, type ReactNode, useCallback } from 'react';
import { ScreenMessage } from '@/components/ui/screen';
import { useRouteParams } from '@/hooks/use-route-params';
import { useChatsLoaded, useConversation } from '@/state/chats';
import { useMyGroups, useMyGroupsReady } from '@/state/groups';

interface Props {
  /** Id of the group's conversation. */
  id: string;
  children: ReactNode;
}

/**
 * Shows a page only to members of the group. Everybody else is sent to the page with the group's
 * public details.
 */
export function GroupMembershipGate({ id, children }: Props) {
  const groupId = useConversation(id)?.groupId;
  const areGroupsReady = useMyGroupsReady();
  const isReady = useChatsLoaded() && areGroupsReady;
  const isMember = useMyGroups().some((group) => group.groupId === groupId);
  const isOutsider = isReady && !!groupId && !isMember;

  useFocusEffect(
    useCallback(() => {
      if (isOutsider) router.dismissTo({ pathname: '/group-info', params: { id } });
    }, [isOutsider, id]),
  );

  if (!isReady) return null;
  if (!groupId) return <ScreenMessage title="">群组不存在</ScreenMessage>;
  return isMember ? children : null;
}

/**
 * Shows a screen only to members of a group. The address parameter `parameter` names the group's
 * conversation.
 */
export function requireGroupMembership(
  Screen: ComponentType,
  parameter: 'id' | 'sourceGroupConversation',
) {
  return function GroupMemberScreen() {
    const { [parameter]: id = '' } = useRouteParams<typeof parameter>();
    // A profile that was opened from outside a group has no such parameter, and everybody may see
    // it.
    if (!id && parameter === 'sourceGroupConversation') return <Screen />;
    // The page can get another group's `id` while it is open. React's `key` then resets the page,
    // so that text written for one group never goes to another.
    return (
      <GroupMembershipGate key={id} id={id}>
        <Screen />
      </GroupMembershipGate>
    );
  };
}
