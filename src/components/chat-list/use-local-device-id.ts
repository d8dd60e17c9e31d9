import { useEffect, useState } from 'react';
import type { Did } from '@/lib/did';
import { deviceSessionForDid, useDeviceSessionEpoch } from '@/services/e2ee/device-session';

/** The id of this device within the identity. Undefined until it has been read. */
export function useLocalDeviceId(did: Did): string | undefined {
  const epoch = useDeviceSessionEpoch();
  const [device, setDevice] = useState<{ did: Did; deviceId?: string }>();

  useEffect(() => {
    if (!did) return;
    let isCurrent = true;
    deviceSessionForDid(did)
      .catch(() => null)
      .then((session) => {
        if (isCurrent) setDevice({ did, deviceId: session?.deviceId });
      });
    return () => {
      isCurrent = false;
    };
  }, [did, epoch]);

  return device?.did === did ? device.deviceId : undefined;
}
