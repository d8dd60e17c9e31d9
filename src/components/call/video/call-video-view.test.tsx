import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { canonicalDid } from '@/lib/did';
import { CallVideoView } from './call-video-view';

const DID = canonicalDid('b'.repeat(32));

const { room, client, change } = vi.hoisted(() => {
  const listeners = new Set<() => void>();
  const room = { remoteParticipants: new Map(), localParticipant: {} };
  return {
    room,
    client: {
      raw: room,
      onParticipantChange(listener: () => void) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    },
    change: () => {
      for (const listener of listeners) listener();
    },
  };
});
vi.mock('@/services/call-media/media-client', () => ({ liveKitClient: client }));

test('a camera is drawn while it is on, on whichever device it runs', async () => {
  const track = { sid: 'TR_1', attach: vi.fn(), detach: vi.fn() };
  const camera = { source: 'camera', isMuted: false, track };
  const createPerson = (identity: string, publication?: typeof camera) => ({
    identity,
    trackPublications: new Map(publication ? [['1', publication]] : []),
    getTrackPublication: () => publication,
  });
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const screen = await render(<CallVideoView identity={DID} />);
  const video = () => screen.container.querySelector('video');
  await vi.waitFor(() => expect(log.mock.lastCall?.[0]).toContain('no-participant(在场:(none))'));

  room.remoteParticipants.set(`${DID}#01`, createPerson(`${DID}#01`));
  room.remoteParticipants.set(`${DID}#02`, createPerson(`${DID}#02`, camera));
  change();
  await vi.waitFor(() => expect(video()).not.toBeNull());
  expect(track.attach).toHaveBeenCalledWith(video());

  camera.isMuted = true;
  change();
  await vi.waitFor(() => expect(video()).toBeNull());
  expect(track.detach).toHaveBeenCalledOnce();
});
