import { IconTabChat26, IconTabContacts26, IconTabMine26 } from '@/components/icons';

/** In the order of the tab bar. `paths` are the addresses on which a tab is the selected one. */
export const HOME_TABS = [
  { screen: 'index', path: '/', title: '聊天', Icon: IconTabChat26, paths: ['/', '/index'] },
  {
    screen: 'contacts',
    path: '/contacts',
    title: '联系人',
    Icon: IconTabContacts26,
    paths: ['/contacts'],
  },
  { screen: 'mine', path: '/mine', title: '我的', Icon: IconTabMine26, paths: ['/mine'] },
] as const;

export type HomeTab = (typeof HOME_TABS)[number];

export const homeTabAt = (address: string): HomeTab | undefined =>
  HOME_TABS.find(({ paths }) => paths.some((path) => path === address));
