import type { MessageMenuKey } from './message-menu-keys';

export { canEditMessage, type MessageMenuKey, messageMenuKeys } from './message-menu-keys';

interface Presentation {
  /** The Chinese source text, which screens translate. */
  label: string;
  danger?: boolean;
}

export const MSG_MENU_PRESENTATION: Record<MessageMenuKey, Presentation> = {
  reply: { label: '回复' },
  copy: { label: '复制' },
  fwd: { label: '转发' },
  translate: { label: '翻译' },
  edit: { label: '编辑' },
  del: { label: '删除', danger: true },
  sel: { label: '选择' },
};
