import { useRef, useState } from 'react';
import type { PermissionScene } from '@/components/ui/permission-copy';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { hasCamera } from '@/platform/has-camera';
import { hasMicrophone } from '@/platform/has-microphone';
import { ensureCamera } from '@/services/call-media/call-permissions';
import { useConferenceAudioRoute } from '@/services/conference/audio-route';
import { conferenceActions } from '@/services/conference/conference-actions';
import { setConferenceMedia, setConferenceSpeaker } from '@/services/conference/conference-media';
import { type ConferenceState, conferenceState } from '@/services/conference/conference-store';

type Facing = ConferenceState['cameraFacing'];

const DEVICES = {
  audio: { scene: 'mic', failure: '麦克风切换失败' },
  video: { scene: 'video', failure: '摄像头切换失败' },
} as const;

/** After the preview has closed, the camera needs this long before the meeting can use it. */
const CAMERA_PAUSE_MS = 120;

/**
 * Switches this user's microphone, camera and loudspeaker. The buttons for microphone and camera
 * show the new state at once, and change back if switching fails.
 */
export function useConferenceControls(conference: ConferenceState, showToast: ShowToast) {
  const self = conference.members.find(({ isSelf }) => isSelf);
  const [micWanted, setMicWanted] = useFollowing(self?.micOn ?? false);
  const [cameraOn, setCameraOn] = useFollowing(self?.videoOn ?? false);
  const [permission, setPermission] = useState<PermissionScene>();
  const [isPreviewing, setPreviewing] = useState(false);
  const route = useConferenceAudioRoute();
  const isSwitching = useRef(false);
  /** How often each switch was pressed. If an earlier press fails late, the newest one counts. */
  const presses = useRef({ audio: 0, video: 0 });
  const isMutedByHost = self?.mutedByHost ?? false;

  async function turn(kind: 'audio' | 'video', on: boolean, facing?: Facing): Promise<void> {
    const show = kind === 'audio' ? setMicWanted : setCameraOn;
    const { scene, failure } = DEVICES[kind];
    show(on);
    presses.current[kind] += 1;
    const press = presses.current[kind];
    const result = await setConferenceMedia(kind, on, facing);
    if (result.ok || press !== presses.current[kind]) return;
    show(!on);
    const isMissing = on && kind === 'audio' && !(await hasMicrophone());
    if (isMissing) showToast('没有可用的麦克风', FAILURE);
    else if (result.denied) setPermission(scene);
    else showToast(failure, FAILURE);
  }

  /** Shows the user their own video before the others can see it. */
  async function openPreview(): Promise<void> {
    if (!(await hasCamera())) return showToast('没有可用的摄像头', FAILURE);
    if (await ensureCamera()) {
      setPreviewing(true);
      return;
    }
    console.warn('[conference] 摄像头权限未授予,不进预览');
    setPermission('video');
  }

  const isSpeakerOn = route.route === 'speaker';
  const isSpeakerFixed = route.busy || !route.ready;

  return {
    micOn: micWanted && !isMutedByHost,
    isMutedByHost,
    toggleMic(): void {
      if (isMutedByHost) showToast('你已被禁言', FAILURE);
      else void turn('audio', !micWanted);
    },

    cameraOn,
    openPreview,
    toggleCamera(): void {
      if (cameraOn) void turn('video', false);
      else void openPreview();
    },
    isPreviewing,
    cancelPreview: (): void => setPreviewing(false),
    confirmPreview(facing: Facing): void {
      setPreviewing(false);
      setCameraOn(true);
      setTimeout(() => void turn('video', true, facing), CAMERA_PAUSE_MS);
    },

    isSpeakerOn,
    isSpeakerFixed,
    async toggleSpeaker(): Promise<void> {
      if (isSwitching.current || isSpeakerFixed) return;
      isSwitching.current = true;
      const { meetingId } = conference;
      const isDone = await setConferenceSpeaker(!isSpeakerOn);
      isSwitching.current = false;
      const isSame = conferenceState().meetingId === meetingId;
      if (!isDone && isSame) showToast('切换扬声器失败', FAILURE);
    },

    leave: (): void => void conferenceActions.leave('screen-leave'),

    permission,
    closePermission: (): void => setPermission(undefined),
  };
}

export type ConferenceControls = ReturnType<typeof useConferenceControls>;

/**
 * A switch that shows the user's choice at once, before the meeting confirms it by a changed
 * `value`.
 */
function useFollowing(value: boolean) {
  const [seen, setSeen] = useState(value);
  const [shown, setShown] = useState(value);
  if (value !== seen) {
    setSeen(value);
    setShown(value);
  }
  return [shown, setShown] as const;
}
