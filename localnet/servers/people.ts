/** The part of the store that keeps contacts, profiles, preferences and settings. */

import { isDeepStrictEqual } from 'node:util';
import type { people as endpoints } from '../contract/people.ts';
import type { Handlers } from '../http.ts';
import type { Page } from '../records.ts';
import { Refusal } from '../refusal.ts';
import type { Preference, State } from '../state.ts';

const PAGE = 200;

export function peopleServer(state: State, now: () => number): Handlers<typeof endpoints> {
  const { blocks, relations, profiles, privacy, settings } = state;
  const time = () => String(now());

  const profileOf = (did: string) => {
    const profile = profiles.get(did);
    const username = state.usernames.get(did);
    if (!profile && !username) return { found: false };
    return {
      found: true,
      profile: { did, version: '0', ...profile, ...(username && { username }) },
    };
  };

  return {
    '/v1/blocks/put': ({ entry: { ownerDid, blockedDid } }) => {
      const block = blocks.get(ownerDid, blockedDid) ?? { blockedDid, createdAt: time() };
      blocks.set([ownerDid, blockedDid], block);
      return { createdAt: block.createdAt };
    },
    '/v1/blocks/remove': ({ ownerDid, blockedDid }) => {
      blocks.delete(ownerDid, blockedDid);
      return {};
    },
    '/v1/blocks/list': ({ ownerDid, cursor, limit }) => {
      const page = blocks.page([ownerDid], { after: cursor, limit });
      return { entries: page.items, ...nextCursor(page) };
    },

    '/v1/relations/upsert': ({ edge }) => {
      const updatedAt = time();
      relations.set([edge.ownerDid, edge.peerDid], { ...edge, updatedAt });
      return { updatedAt };
    },
    '/v1/relations/list': ({ ownerDid, cursor }) => {
      const page = relations.page([ownerDid], { after: cursor, limit: PAGE });
      return { edges: page.items, ...nextCursor(page) };
    },
    '/v1/relations/remove': ({ ownerDid, peerDid }) => {
      relations.delete(ownerDid, peerDid);
      return {};
    },
    '/v1/relations/batch-remove': ({ ownerDid, targets }) => ({
      removedCount: targets.filter((peer) => relations.delete(ownerDid, peer)).length,
      requestedCount: targets.length,
    }),

    '/v1/profile/get': ({ did }) => profileOf(did),
    '/v1/profile/batch-get': ({ dids }) => ({
      views: dids.map((did) => ({ did, ...profileOf(did) })),
    }),
    '/v1/profile/put': ({ profile }) => {
      const held = profiles.get(profile.did);
      const isOld = held && BigInt(profile.version) < BigInt(held.version);
      // A new profile without a picture keeps the old picture. An empty picture removes it.
      if (!isOld) profiles.set([profile.did], { avatarUrl: held?.avatarUrl, ...profile });
      return {};
    },

    '/v1/privacy/get': ({ ownerDid }) => {
      const prefs = privacy.get(ownerDid);
      return prefs ? { found: true, prefs } : { found: false };
    },
    '/v1/privacy/put': ({ prefs }) => {
      const held = privacy.get(prefs.ownerDid);
      if (isNews(held, prefs)) privacy.set([prefs.ownerDid], prefs);
      return { version: prefs.version };
    },
    '/v1/settings/get': ({ ownerDid }) => {
      const held = settings.get(ownerDid);
      return held ? { found: true, settings: held } : { found: false };
    },
    '/v1/settings/put': ({ ownerDid, settings: changed }) => {
      if (isNews(settings.get(ownerDid), changed)) settings.set([ownerDid], changed);
      return { version: changed.version };
    },

    ...preferences(state),
  };
}

type PreferencePaths = '/v1/conv-prefs/put' | '/v1/conv-prefs/get' | '/v1/conv-prefs/list';

/**
 * The preferences of an identity's conversations. They are numbered, so that its other devices can
 * ask for all changes since a number.
 */
const preferences = ({ preferences }: State): Pick<Handlers<typeof endpoints>, PreferencePaths> => {
  const inOrder = (owner: string) =>
    preferences.list(owner).sort((a, b) => Number(a.ownerSeq) - Number(b.ownerSeq));

  return {
    '/v1/conv-prefs/put': ({ ownerDid, pref }) => {
      const held = preferences.get(ownerDid, pref.sessionAddr);
      const ownerSeq = held?.ownerSeq ?? '0';
      // If new preferences come without the user's note about the group, the old note is kept.
      const next = { ...descriptionOf(held), ...pref, ownerSeq };
      if (isNews(held, next)) {
        const newest = Number(inOrder(ownerDid).at(-1)?.ownerSeq ?? 0);
        preferences.set([ownerDid, pref.sessionAddr], { ...next, ownerSeq: String(newest + 1) });
      }
      return {};
    },
    '/v1/conv-prefs/get': ({ ownerDid, sessionAddr }) => {
      const pref = preferences.get(ownerDid, sessionAddr);
      return pref ? { found: true, pref } : { found: false };
    },
    '/v1/conv-prefs/list': ({ ownerDid, sinceOwnerSeq, cursor = '0', limit }) => {
      const all = inOrder(ownerDid);
      const since = Math.max(Number(sinceOwnerSeq), Number(cursor));
      const rest = all.filter(({ ownerSeq }) => Number(ownerSeq) > since);
      const prefs = rest.slice(0, Math.max(limit, 1));
      const reachedEnd = prefs.length === rest.length;
      return {
        prefs,
        ...(!reachedEnd && { nextCursor: prefs.at(-1)?.ownerSeq }),
        reachedEnd,
        maxOwnerSeq: all.at(-1)?.ownerSeq ?? '0',
      };
    },
  };
};

const descriptionOf = (held: Preference | undefined) =>
  held?.encryptedGroupDescription === undefined
    ? {}
    : { encryptedGroupDescription: held.encryptedGroupDescription };

/**
 * Whether a record replaces the held one. The same record again is a repeat after a lost answer.
 * Any other record that isn't newer is refused, so that its device first reads what it missed.
 */
function isNews<T extends { version: string }>(held: T | undefined, next: T): boolean {
  if (!held || BigInt(next.version) > BigInt(held.version)) return true;
  if (isDeepStrictEqual(held, next)) return false;
  throw new Refusal(412, 'ERR_STALE_VERSION', `version ${held.version} is held already`);
}

const nextCursor = ({ last, isEnd }: Page<unknown>) => (isEnd || !last ? {} : { nextCursor: last });
