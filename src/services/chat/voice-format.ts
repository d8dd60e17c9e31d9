import { appInfo } from '@/platform/app-info';
import type { RecordingFormat } from '@/platform/media/audio-recorder';

interface VoiceFormat {
  options: RecordingFormat;
  /** The type that is sent along with the file. */
  mime: 'audio/aac' | 'audio/m4a';
  /** Whether the user can listen to a paused recording and then continue it. */
  canPreviewWhilePaused: boolean;
}

export const voiceFormatFor = (platform: string): VoiceFormat =>
  platform === 'android'
    ? { options: 'adts', mime: 'audio/aac', canPreviewWhilePaused: true }
    : { options: 'mp4', mime: 'audio/m4a', canPreviewWhilePaused: false };

export const {
  options: VOICE_RECORDING_OPTIONS,
  mime: VOICE_MIME,
  canPreviewWhilePaused,
} = voiceFormatFor(appInfo.platform);
