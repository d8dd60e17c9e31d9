// Chinese source texts, which screens translate.
export const MEDIA_LABEL = { image: '图片', video: '视频', voice: '语音', file: '文件' } as const;
export const CONTACT_CARD_LABEL = '[名片]';
export const INVITE_CARD_LABEL = '[群聊邀请]';
export const UNDECRYPTABLE_LABEL = '无法解密';
export const UNREADABLE_LABEL = '无法显示此内容';

export const PREVIEW_ICON_SIZE = 14;
export const PREVIEW_ICON_COLOR = '#6E6293';
/** The space between icon and text where the chat list previews a message. */
export const PREVIEW_ICON_GAP = 4;
