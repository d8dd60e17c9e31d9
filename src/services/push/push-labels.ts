import { t } from '@/i18n/i18n';
import type { PreviewLevel } from './notify-rules';

const APP_NAME = 'Kelbo';

/**
 * The event that a notification tells about. `displayName` is the group, sender or caller, if
 * known.
 */
export type NotificationSubject =
  | { kind: 'msg'; displayName?: string }
  /** A call that rings. */
  | { kind: 'call'; media: 'audio' | 'video'; displayName?: string }
  /** A call that has ended. The text is the one in the chat. */
  | { kind: 'call_record'; text: string; displayName?: string };

export interface NotificationLabel {
  title: string;
  body: string;
}

/** The text of a notification. It never contains the text of a message. */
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
