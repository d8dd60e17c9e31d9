import { useEffect } from 'react';
import { PermissionSheet } from '@/components/ui/permission-sheet';
import { HAS_APP_SETTINGS } from '@/platform/app-settings';
import { appState } from '@/platform/app-state';
import {
  answerCallPermissionSettings,
  useCallPermissionRequest,
} from '@/services/call/call-permission-prompt';
import { callActions } from '@/services/call/device-store/call-store';

/** Leads to the system's settings if a call has no permission for the microphone or the camera. */
export function CallPermissionOverlay() {
  const request = useCallPermissionRequest();

  useEffect(() => {
    // Tries the camera again when the user comes back, because they may have allowed it in the
    // system's settings.
    const resume = () => {
      if (appState.current === 'active') callActions.resumeCameraFromSettings();
    };
    resume();
    return appState.subscribe(resume);
  }, []);

  const scene = request?.scene ?? 'mic';
  // Browsers have no settings page to open. So after the hint that the camera is blocked, the call
  // goes on without the user's video. After the hint about the microphone, an incoming call isn't
  // declined, so that the user can allow the microphone and answer again.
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
