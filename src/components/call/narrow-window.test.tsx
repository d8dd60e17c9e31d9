import type { ReactNode } from 'react';
import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { CallScreenControls } from './call-screen-controls';
import { ConferenceControlRow } from './conference/conference-control-row';

const nothing = () => {};
const controls = {
  ...{ cameraOn: false, micOn: false, isMutedByHost: false },
  ...{ toggleCamera: nothing, toggleMic: nothing, leave: nothing },
};

afterEach(() => page.viewport(402, 874));

test.each<[string, string, ReactNode]>([
  ['a call', '挂断', <CallScreenControls connected meetingId="m" mode="call" hasOutcome={false} />],
  ['a meeting', '离开', <ConferenceControlRow controls={controls} />],
])('in a window half as wide as a phone, people can still leave %s', async (_, button, row) => {
  await page.viewport(200, 437);
  const screen = await render(
    <SafeAreaInsetsContext value={{ top: 0, bottom: 0, left: 0, right: 0 }}>
      {row}
    </SafeAreaInsetsContext>,
  );
  const { right } = screen.getByRole('button', { name: button }).element().getBoundingClientRect();
  expect(right).toBeLessThan(200);
});
