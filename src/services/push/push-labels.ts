import { t } from '@/i18n/i18n';
import type { PreviewLevel } from './notify-rules';

const APP_NAME = 'Kelbo';

/** What there is to tell. `displayName`: who wrote or calls, if that is known. */
export type NotificationSubject =
  | { kind: 'msg'; displayName?: string }
  /** A call that rings. */
  | { kind: 'call'; media: 'audio' | 'video'; displayName?: string }
  /** One that is over. The text is its line in the chat. */
  | { kind: 'call_record'; text: string; displayName?: string };

export interface NotificationLabel {
  title: string;
  body: string;
}

/** What a notification says: never what somebody wrote. */
export function notificationLabel(
  subject: NotificationSubject,
  level: PreviewLevel,
): NotificationLabel {
  const { displayName } = subject;
  const isHidden = level === 'hidden';
  return {
    title: !isHidden && displayName?.trim() ? displayName : APP_NAME,
    body: bodyOf(subject, isHidden),
  };
}

function bodyOf(subject: NotificationSubject, isHidden: boolean): string {
  if (subject.kind === 'call') {
    return t(subject.media === 'video' ? '视频通话来电' : '语音通话来电');
  }
  if (isHidden) return t('你有一条新通知');
  return subject.kind === 'call_record' ? subject.text : t('你有一条新消息');
}
