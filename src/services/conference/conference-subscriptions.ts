import type { Did } from '@/lib/did';
import type { liveKitClient } from '@/services/call-media/media-client';
import { participantsOfDid } from '@/services/call-media/participant-identity';
import type * as ConferenceStore from './conference-store';
import {
  type ConferenceView,
  diffSubscriptions,
  planVideoSubscriptions,
  type VideoSubscription,
} from './video-subscription-plan';

const LIST: ConferenceView = { mode: 'list', stageDid: null };

interface ConferenceSubscriptionsPorts {
  store: Pick<typeof ConferenceStore, 'conferenceState'>;
  media: Pick<
    typeof liveKitClient,
    'participantsSnapshot' | 'setAudioSubscription' | 'setVideoSubscription'
  >;
}

/** Chooses whose video and sound this device receives, and in which quality. */
export function createConferenceSubscriptions({ store, media }: ConferenceSubscriptionsPorts) {
  let view = LIST;
  let plan: VideoSubscription[] = [];
  /** The videos that this device has asked for: one of each member whose camera is on. */
  let received: VideoSubscription[] = [];
  let unheard = new Set<Did>();

  function forEachDevice(did: Did, act: (identity: string) => void): void {
    const others = media.participantsSnapshot().filter(({ isLocal }) => !isLocal);
    for (const { identity } of participantsOfDid(others, did)) act(identity);
  }

  const hear = (did: Did, isHeard: boolean): void =>
    forEachDevice(did, (identity) => media.setAudioSubscription(identity, isHeard));

  function updateVideo(): void {
    const { members } = store.conferenceState();
    plan = planVideoSubscriptions({ members, ...view, current: plan.map(({ did }) => did) });
    // `plan` sets the quality of a few videos only. The others are shown too, and get at most this
    // quality. Without a limit, the server would send as many pixels as each covers on the screen.
    const quality = view.mode === 'stage' ? 'low' : 'medium';
    const planned = new Set(plan.map(({ did }) => did));
    const others = members.filter(
      ({ did, isSelf, videoOn }) => !isSelf && videoOn && !planned.has(did),
    );
    const next = [...plan, ...others.map(({ did }) => ({ did, quality }) as const)];
    const { subscribe, unsubscribe } = diffSubscriptions(received, next);
    received = next;
    if (subscribe.length === 0 && unsubscribe.length === 0) return;

    // Videos in `unsubscribe` need no request: their members have turned off the camera or left, so
    // nothing is sent.
    for (const { did, quality } of subscribe) {
      forEachDevice(did, (identity) => media.setVideoSubscription(identity, true, quality));
    }
    const changes = `(新增/改层 ${subscribe.length}、画面已关 ${unsubscribe.length})`;
    console.log(`[conference-media] 视频订阅 ${view.mode}:订 ${next.length} 路${changes}`);
  }

  return {
    updateVideo,

    /** Stops receiving the sound of members whom this user has silenced. */
    updateAudio(): void {
      const { members } = store.conferenceState();
      const muted = members.filter(({ isSelf, locallyMuted }) => !isSelf && locallyMuted);
      const wanted = new Set(muted.map(({ did }) => did));
      for (const did of unheard) if (!wanted.has(did)) hear(did, true);
      // Turns off the sound of all members whom this user has silenced. That is repeated at each
      // update, because a member who re-enters the room can be heard again.
      for (const did of wanted) hear(did, false);

      const isSame = wanted.size === unheard.size && [...wanted].every((did) => unheard.has(did));
      if (!isSame) console.log(`[conference-media] 本地静音 ${wanted.size} 人(已退订其音频)`);
      unheard = wanted;
    },

    /**
     * Notes how the screen shows the members, which decides the quality of each video. Returns
     * false if the screen shows them as before.
     */
    setView({ mode, stageDid }: ConferenceView): boolean {
      if (mode === view.mode && stageDid === view.stageDid) return false;
      view = { mode, stageDid };
      return true;
    },

    reset(): void {
      view = LIST;
      plan = [];
      received = [];
      unheard = new Set();
    },
  };
}
