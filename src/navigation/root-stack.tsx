import { DefaultTheme, Stack } from 'expo-router';
import type { ReactElement, ReactNode } from 'react';
import { APP_METADATA } from '@/core/build-config';
import { C } from '@/theme/tokens';
import { noteOpenPages } from './single-push';

export const navigationTheme = {
  ...DefaultTheme,
  colors: {
    ...DefaultTheme.colors,
    background: 'transparent',
    card: C.white,
    text: C.ink,
    border: C.divider,
    primary: C.inkAccent,
  },
};

const slide = { animation: 'slide_from_right' } as const;
const fade = { animation: 'fade' } as const;
const still = { animation: 'none' } as const;

/** The options of transparent screens, behind which the previous screen stays visible. */
const overlay = {
  presentation: 'transparentModal',
  contentStyle: { backgroundColor: 'transparent' },
} as const;

/** The animation of each screen. Screens that aren't listed slide in. */
const ROOT_SCREENS = {
  welcome: {},
  register: slide,
  'register-wallet': slide,
  'register-fail': fade,
  'account-status': slide,
  'prove-debug': slide,
  oauthredirect: { ...overlay, ...still },
  login: slide,
  'login-wallet': slide,
  scan: slide,
  'scan-camera': slide,
  zklogin: fade,
  sync: fade,
  legal: slide,
  '(tabs)': still,
  profile: slide,
  card: slide,
  'chat/[id]': slide,
  'contact/[id]': slide,
  'contact-add': { ...overlay, ...still },
  'contact-confirm': slide,
  'contact-scan': slide,
  'group-new': slide,
  'group-new-meta': slide,
  add: { ...overlay, ...still },
  devices: slide,
  revoke: { ...overlay, ...fade },
  // A swipe would close the whole call, and the call's own stack can't prevent that.
  call: { ...slide, gestureEnabled: false },
} as const;

const defaults = {
  ...slide,
  // Without this, since iOS 26 every drag to the right closes the page, even on a slider.
  fullScreenGestureEnabled: false,
  headerShown: false,
  contentStyle: { backgroundColor: C.bgPage },
  // The title of the browser's window.
  title: APP_METADATA.name,
};

interface Props {
  /**
   * Draws the pages together with what is around them, such as banners. The app lock leaves out the
   * pages; the stack then still remembers which ones were open.
   */
  around: (pages: ReactNode) => ReactElement;
}

export function RootStack({ around }: Props) {
  return (
    <Stack
      screenOptions={defaults}
      screenListeners={{
        state: ({ data }) => noteOpenPages(data.state.routes.map(({ key }) => key)),
      }}
      layout={({ children }) => around(children)}
    >
      {Object.entries(ROOT_SCREENS).map(([name, options]) => (
        <Stack.Screen key={name} name={name} options={options} />
      ))}
    </Stack>
  );
}
