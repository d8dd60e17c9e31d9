import { serverTimeNow } from '@/core/server-time';
import { preferences } from '@/state/persist';
import { createKeyDiagnostics } from './create-key-diagnostics';

export { type PublicKeySnapshot, publicKeySnapshot } from './create-key-diagnostics';

export const { keyDiagnostic, clearKeyDiagnostics } = createKeyDiagnostics(
  {
    getString: (key) => preferences.getString(key),
    setString: (key, text) => preferences.setString(key, text),
    remove: (key) => preferences.remove(key),
  },
  () => serverTimeNow(),
);
