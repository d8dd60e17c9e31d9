import { useEffect } from 'react';
import { PermissionSheet } from '@/components/ui/permission-sheet';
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

  return (
    <PermissionSheet
      visible={request !== null}
      scene={request?.scene ?? 'mic'}
      onOpenSettings={() => answerCallPermissionSettings('settings')}
      onDismiss={() => answerCallPermissionSettings('decline')}
    />
  );
}
