import { serverTimeNow } from '@/core/server-clock';
import { preferences } from '@/state/persist';
import { createKeyDiagnostics } from './create-key-diagnostics';

export const { keyDiagnostic, clearKeyDiagnostics } = createKeyDiagnostics(
  preferences,
  serverTimeNow,
);
