import { IconTabChat26, IconTabContacts26, IconTabMine26 } from '@/components/icons';

/**
 * The home tabs in the order of the tab bar. A tab is selected while the address is one of its
 * `paths`.
 */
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
