import type { ForwardParams } from '@/components/groups/forward-payload';
import {
  GroupInviteForwardRoute,
  GroupInviteForwardScreen,
} from '@/components/groups/forward-screen';
import { useRouteParams } from '@/hooks/use-route-params';
import { useChatsLoaded } from '@/state/chats';

/** Where a card, an invitation or chosen messages go. */
export default function ForwardRoute() {
  const params = useRouteParams<keyof ForwardParams>();
  const isLoaded = useChatsLoaded();
  // What is sent before that gets into neither the history nor the outbox.
  if (!isLoaded) return null;
  return params.gid ? (
    <GroupInviteForwardRoute groupId={params.gid} params={params} />
  ) : (
    <GroupInviteForwardScreen params={params} />
  );
}
