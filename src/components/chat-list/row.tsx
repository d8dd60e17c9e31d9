import { memo } from 'react';
import { Boundary } from '@/components/ui/boundary';
import type { Conversation } from '@/services/chat/chat-records';
import { DirectRow } from './direct-row';
import { GroupRow } from './group-row';
import { PlainRow } from './plain-row';
import type { ConvRowControl } from './row-control';

interface Props {
  c: Conversation;
  ctl: ConvRowControl;
}

/** Memoised, because the list is rendered again whenever any conversation changes. */
export const Row = memo(({ c, ctl }: Props) => (
  <Boundary value={c} fallback={<PlainRow c={c} ctl={ctl} />}>
    {c.kind === 'group' || c.kind === 'privacy' ? (
      <GroupRow c={c} ctl={ctl} />
    ) : (
      <DirectRow c={c} ctl={ctl} />
    )}
  </Boundary>
));
