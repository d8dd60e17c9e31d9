import { useRef, useState } from 'react';
import type { PermissionScene } from '@/components/ui/permission-copy';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { hasMicrophone } from '@/platform/has-microphone';
import { ensureMicPermission } from '@/services/app-lock/system-ui';
import { voiceMessageBlockedNow } from '@/services/call/voice-message-block';
import { type MediaPickResult, pickDocument, pickFromCamera } from '@/services/chat/pick-media';
import { VOICE_MIME } from '@/services/chat/voice-format';
import type { RecordingMishap } from '@/services/chat/voice-recording';
import { mediaSizeErrorMessage } from '@/services/media/media-size';
import type { AlbumItem, MediaSendResult } from '@/services/media/sending/media-outgoing-types';
import { sendAlbumMessage, sendMediaMessage } from '@/state/chats';
import { useHasHeldClip } from './use-voice-recording';

const DOUBLE_TAP_MS = 500;

const MISHAP_TEXTS: Record<RecordingMishap, string> = {
  tooShort: '录音时间太短，请重试',
  failed: '操作失败，请重试',
};

interface Options {
  conversationId: string;
  showToast: ShowToast;
  /** Tells the user why the app needs a permission that they have refused. */
  explainPermission: (scene: PermissionScene) => void;
}

/** All ways of sending voice notes, pictures, videos and files. */
export function useMediaSending({ conversationId, showToast, explainPermission }: Options) {
  const t = useT();
  const [isRecording, setRecording] = useState(useHasHeldClip());
  // Set for a moment after sending. A timer ends it, because a busy phone handles a second tap
  // late, and a comparison of times would then take it for a separate press.
  const justSent = useRef<ReturnType<typeof setTimeout>>(undefined);
  const noteSent = () => {
    clearTimeout(justSent.current);
    justSent.current = setTimeout(() => {
      justSent.current = undefined;
    }, DOUBLE_TAP_MS);
  };

  const tellBlocked = () => showToast(t('通话中，无法发送语音'), FAILURE);

  function isVoiceBlocked(): boolean {
    const isBlocked = voiceMessageBlockedNow();
    if (isBlocked) tellBlocked();
    return isBlocked;
  }

  async function tellFailure(sending: Promise<MediaSendResult>): Promise<void> {
    const result = await sending;
    if (!result.ok) showToast(mediaSizeErrorMessage(result.reason, result.maxBytes), FAILURE);
  }

  async function startRecording(): Promise<void> {
    if (isVoiceBlocked()) return;
    const mayRecord = await ensureMicPermission();
    // The permission may be granted although no microphone is connected.
    const isMissing = !(await hasMicrophone());
    // A call may have begun while the system asked whether the app may use the microphone.
    if (isVoiceBlocked()) return;
    if (isMissing) showToast(t('没有可用的麦克风'), FAILURE);
    else if (mayRecord) setRecording(true);
    else explainPermission('mic');
  }

  function sendVoice(uri: string, durationMs: number): Promise<void> {
    const meta = { kind: 'voice', durationMs } as const;
    const size = undefined;
    return tellFailure(sendMediaMessage(conversationId, uri, VOICE_MIME, size, size, meta));
  }

  async function sendPicked(picking: Promise<MediaPickResult>): Promise<void> {
    const picked = await picking;
    if (picked.ok) {
      const { uri, mime, width, height, meta } = picked.media;
      await tellFailure(sendMediaMessage(conversationId, uri, mime, width, height, meta));
    } else if (picked.scene) explainPermission(picked.scene);
    else if (picked.message) showToast(picked.message, FAILURE);
  }

  const orSayThatItFailed = (text: string) => (error: unknown) => {
    logFailure(text)(error);
    showToast(t('操作失败，请重试'), FAILURE);
  };

  return {
    ...{ isRecording, setRecording },

    /**
     * Has to be called after each sent text. The recording button then takes the place of the send
     * button, and a second tap must not start a recording.
     */
    noteSent,
    /** Whether a press may be an accidental second one on the send button. */
    hasJustSent: (): boolean => justSent.current !== undefined,

    record(): void {
      startRecording().catch(orSayThatItFailed('[voice] 录音启动失败'));
    },

    recorder: {
      visible: isRecording,
      onBlocked: tellBlocked,
      onSend(uri: string, durationMs: number): void {
        noteSent();
        setRecording(false);
        void sendVoice(uri, durationMs);
      },
      onCancel(mishap?: RecordingMishap): void {
        setRecording(false);
        if (mishap) showToast(t(MISHAP_TEXTS[mishap]), FAILURE);
      },
      onNoPermission(): void {
        setRecording(false);
        explainPermission('mic');
      },
    },

    sendAlbum(items: readonly AlbumItem[], caption: string): Promise<void> {
      noteSent();
      return tellFailure(sendAlbumMessage(conversationId, items, caption || undefined));
    },

    sendFromCamera: () =>
      sendPicked(pickFromCamera()).catch(orSayThatItFailed('[album] 拍照失败:')),

    sendDocument: () =>
      sendPicked(pickDocument()).catch(orSayThatItFailed('[album] 选择文件失败:')),
  };
}
