import { useFocusEffect } from 'expo-router';
import { useCallback, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { useLockProofKey } from '@/hooks/use-lock-proof-state';
import { useLasting } from '@/lib/use-lasting';
import { appState } from '@/platform/app-state';
import { createAudioPlayer } from '@/platform/media/audio-player';
import { prepareRecorder, RECORDS_IN_BACKGROUND } from '@/platform/media/audio-recorder';
import { fileSystem } from '@/platform/storage/file-system';
import { appLockLocked } from '@/services/app-lock/app-lock';
import { askMicPermission } from '@/services/app-lock/system-ui';
import { canPreviewWhilePaused, VOICE_RECORDING_OPTIONS } from '@/services/chat/voice-format';
import {
  createVoiceRecording,
  type HeldClip,
  type VoiceRecordingPorts,
} from '@/services/chat/voice-recording';

type Callbacks = Pick<VoiceRecordingPorts, 'onSend' | 'onCancel' | 'onNoPermission'>;

/** Recordings that were interrupted by the app lock. The keys come from `useLockProofKey`. */
const heldClips = new Map<string, HeldClip>();

/** Whether the app lock has interrupted a recording of this page that is still to be sent. */
export const useHasHeldClip = (): boolean => heldClips.has(useLockProofKey());

/**
 * Records as long as its component is mounted. A recording that the app lock has interrupted can be
 * played and sent when the page comes back.
 */
export function useVoiceRecording(callbacks: Callbacks, blocked: boolean) {
  const page = useLockProofKey();
  const lasting = useLasting(callbacks);
  const [recording] = useState(() =>
    createVoiceRecording({
      askMicPermission,
      prepareRecorder: () => prepareRecorder(VOICE_RECORDING_OPTIONS),
      canPreviewWhilePaused,
      createPlayer: createAudioPlayer,
      removeFile: (uri) => fileSystem.remove(uri),
      now: serverTimeNow,
      held: heldClips.get(page),
      ...lasting,
    }),
  );

  const begin = useEffectEvent(() => {
    heldClips.delete(page);
    void recording.start();
  });
  const end = useEffectEvent(() => {
    if (!appLockLocked()) return void recording.leave();
    const clip = recording.hold();
    if (clip) heldClips.set(page, clip);
  });
  useEffect(() => {
    begin();
    return () => end();
  }, []);

  useEffect(
    () => (RECORDS_IN_BACKGROUND ? undefined : appState.subscribe(recording.follow)),
    [recording],
  );

  // Recording and playing are paused when another page covers this one, because the user couldn't
  // see that the microphone is on.
  useFocusEffect(
    useCallback(
      () => () => {
        recording.follow('background');
        if (recording.state.get().isPlaying) void recording.togglePreview();
      },
      [recording],
    ),
  );

  useEffect(() => {
    if (blocked) void recording.interrupt();
  }, [recording, blocked]);

  const { state, ...actions } = recording;
  return { ...useSyncExternalStore(state.subscribe, state.get), ...actions };
}
