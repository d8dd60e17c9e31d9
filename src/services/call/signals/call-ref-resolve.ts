import { createCallRefResolveModule } from '@/services/call/view/create-call-ref-resolve';
import { resolvePushedRef } from './call-ref-links';
import { incomingCallHints } from './incoming-call-hints';
import { readViewSources } from './local-call-view-sources';

export const { notePushedRefDecoded } = createCallRefResolveModule({
  readViewSources,
  resolvePushedRef,
  incomingCallHints,
});
