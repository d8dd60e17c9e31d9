import { useLocalSearchParams } from 'expo-router';
import type { ForwardParams } from '@/components/groups/forward-payload';
import {
  GroupInviteForwardRoute,
  GroupInviteForwardScreen,
} from '@/components/groups/forward-screen';

/** Where a card, an invitation or chosen messages go. */
export default function ForwardRoute() {
  const params = useLocalSearchParams<Record<keyof ForwardParams, string>>();
  return params.gid ? (
    <GroupInviteForwardRoute groupId={params.gid} params={params} />
  ) : (
    <GroupInviteForwardScreen params={params} />
  );
}
