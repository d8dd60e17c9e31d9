import { useEffect } from 'react';
import { PermissionSheet } from '@/components/ui/permission-sheet';
import { HAS_APP_SETTINGS } from '@/platform/app-settings';
import { appState } from '@/platform/app-state';
import {
  answerCallPermissionSettings,
  useCallPermissionRequest,
} from '@/services/call/call-permission-prompt';
import { callActions } from '@/services/call/store/call-store';

/** Leads to the system's settings when a call lacks the microphone or the camera. */
export function CallPermissionOverlay() {
  const request = useCallPermissionRequest();

  useEffect(() => {
    // The user may have allowed the camera there.
    const resume = () => {
      if (appState.current === 'active') callActions.resumeCameraFromSettings();
    };
    resume();
    return appState.subscribe(resume);
  }, []);

  const scene = request?.scene ?? 'mic';
  // A browser leads nowhere, so whoever has read about the camera goes on without one.
  const whenRead = HAS_APP_SETTINGS || scene === 'mic' ? 'settings' : 'decline';
  return (
    <PermissionSheet
      visible={request !== null}
      scene={scene}
      onOpenSettings={() => answerCallPermissionSettings(whenRead)}
      onDismiss={() => answerCallPermissionSettings('decline')}
    />
  );
}
