import { useFocusEffect } from 'expo-router';
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-time';
import { useLasting } from '@/lib/use-lasting';
import { appState } from '@/platform/app-state';
import { createAudioPlayer } from '@/platform/media/audio-player';
import { prepareRecorder, RECORDS_IN_BACKGROUND } from '@/platform/media/audio-recorder';
import { fileSystem } from '@/platform/storage/file-system';
import { askMicPermission } from '@/services/app-lock/system-ui';
import { canPreviewWhilePaused, VOICE_RECORDING_OPTIONS } from '@/services/chat/voice-format';
import { createVoiceRecording, type VoiceRecordingPorts } from '@/services/chat/voice-recording';

type Callbacks = Pick<VoiceRecordingPorts, 'onSend' | 'onCancel' | 'onNoPermission'>;

/** Records as long as its component is there. The callbacks of the latest drawing hear of the end. */
export function useVoiceRecording(callbacks: Callbacks, blocked: boolean) {
  const lasting = useLasting(callbacks);
  const [recording] = useState(() =>
    createVoiceRecording({
      askMicPermission,
      prepareRecorder: () => prepareRecorder(VOICE_RECORDING_OPTIONS),
      canPreviewWhilePaused,
      createPlayer: createAudioPlayer,
      removeFile: (uri) => fileSystem.remove(uri),
      now: () => serverTimeNow(),
      ...lasting,
    }),
  );

  useEffect(() => {
    void recording.start();
    return () => void recording.leave();
  }, [recording]);

  useEffect(
    () => (RECORDS_IN_BACKGROUND ? undefined : appState.subscribe(recording.follow)),
    [recording],
  );

  // Below another page nothing shows what can be heard here, or that the microphone is on.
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
