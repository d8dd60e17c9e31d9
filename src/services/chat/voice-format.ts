import { appInfo } from '@/platform/app-info';
import type { RecordingFormat } from '@/platform/media/audio-recorder';

interface VoiceFormat {
  options: RecordingFormat;
  /** What others are told. */
  mime: 'audio/aac' | 'audio/m4a';
  /** Whether one can listen to it and then go on recording. */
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
