import type { Catalog } from './create-i18n';
import type { LocaleCode } from './locales';

/** Texts that came after the catalogs were closed. */
export const EXTRA_ENTRIES: Partial<Record<LocaleCode, Catalog>> = {
  en: {
    键盘: 'Keyboard',
    附件: 'Attach',
    表情: 'Emoji',
    发送中: 'Sending',
    已发送: 'Sent',
    已送达: 'Delivered',
    已读: 'Read',
    '添加 ': 'Add ',
    ' 为联系人': ' to your contacts',
    未查询到支付记录: 'No payment found',
    下载离线翻译语言包: 'Download offline language pack',
  },
};
