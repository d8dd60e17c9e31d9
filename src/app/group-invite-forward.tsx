import type { ForwardParams } from '@/components/groups/forward-payload';
import {
  GroupInviteForwardRoute,
  GroupInviteForwardScreen,
} from '@/components/groups/forward-screen';
import { useRouteParams } from '@/hooks/use-route-params';
import { useChatsLoaded } from '@/state/chats';

/** Lets the user choose where to send a contact card, an invitation or selected messages. */
export default function ForwardRoute() {
  const params = useRouteParams<keyof ForwardParams>();
  const isLoaded = useChatsLoaded();
  // A message that is sent before the chats have been loaded isn't in the outbox, so it wouldn't be
  // sent again after a failure.
  if (!isLoaded) return null;
  return params.gid ? (
    <GroupInviteForwardRoute groupId={params.gid} params={params} />
  ) : (
    <GroupInviteForwardScreen params={params} />
  );
}
