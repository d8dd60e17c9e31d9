/** The servers for usernames and for encrypted files. */

import { createHash } from 'node:crypto';
import { didHex } from '@/lib/did';
import { bytes, recordCodec, text, uint } from '@/services/wire/record-codec';
import type { names as endpoints } from '../contract/services.ts';
import type { Request } from '../endpoint.ts';
import type { Handlers, Server } from '../http.ts';
import { Refusal } from '../refusal.ts';
import type { State } from '../state.ts';
import { FRESHNESS } from '../verify.ts';

/** How long a released name stays reserved for its last owner, in milliseconds. */
const COOLDOWN = 60_000;
const MOST_FOUND = 20;

/** The size of an encrypted file of 25 MB. */
const LONGEST_FILE = 26_214_416;

type Change = Request<(typeof endpoints)['/v1/username/claim']>;
const nameChange = recordCodec<{ did: Uint8Array; name: string; time: number }>({
  did: bytes(1),
  name: text(2),
  time: uint(3),
});

function decoded(payload: string) {
  try {
    return nameChange.decode(Buffer.from(payload, 'base64'));
  } catch {
    throw new Refusal(400, 'ERR_BAD_REQUEST', 'the payload is damaged');
  }
}

export function namesServer(state: State, now: () => number): Handlers<typeof endpoints> {
  const { names, usernames, profiles } = state;

  /** Reads a username change. It must name the signer's own identity and the current time. */
  function changeOf({ payload, grant }: Change) {
    const { did, name, time } = decoded(payload);
    if (Buffer.from(did).toString('base64') !== grant.did) {
      throw new Refusal(400, 'ERR_BAD_REQUEST', 'the payload names another identity');
    }
    if (Math.abs(now() - time) > FRESHNESS) {
      throw new Refusal(401, 'ERR_REPLAY_SUSPECTED', 'the payload was made at another time');
    }
    return { did: grant.did, name };
  }

  function release(did: string): void {
    const name = usernames.get(did);
    if (name) names.set([keyOf(name)], { did, name, releasedAt: now() });
    usernames.delete(did);
  }

  function take(request: Change) {
    const { did, name } = changeOf(request);
    if (!/^[^\s@]{1,64}$/u.test(name)) {
      throw new Refusal(400, 'ERR_BAD_REQUEST', 'a name has 1 to 64 characters and no blanks');
    }
    const held = names.get(keyOf(name));
    if (held && held.did !== did) {
      if (!held.releasedAt) throw new Refusal(409, 'ERR_NAME_TAKEN', 'the name is taken');
      if (now() - held.releasedAt < COOLDOWN) {
        throw new Refusal(409, 'ERR_IN_COOLDOWN', 'the name was given up only just now');
      }
    }
    if (usernames.get(did) !== name) release(did);
    names.set([keyOf(name)], { did, name });
    usernames.set([did], name);
    return {};
  }

  function cardOf(did: string) {
    const username = usernames.get(did);
    const { nickname, avatarUrl } = profiles.get(did) ?? {};
    return {
      did: `did:zq:${Buffer.from(did, 'base64').toString('hex')}`,
      ...(username && { username }),
      ...(nickname && { nickname }),
      ...(avatarUrl && { avatar_url: avatarUrl }),
    };
  }

  return {
    '/v1/username/claim': take,
    '/v1/username/rename': take,
    '/v1/username/release': (request) => {
      release(changeOf(request).did);
      return {};
    },
    '/v1/search': ({ q }) => {
      const wanted = q.trim().replace(/^@/, '').toLowerCase();
      const found = names
        .list()
        .filter(({ name, releasedAt }) => !releasedAt && keyOf(name).includes(wanted));
      const byId = state.accounts.get(base64Of(wanted)) ? [base64Of(wanted)] : [];
      const dids = wanted ? [...byId, ...found.map(({ did }) => did)] : [];
      return { results: dids.slice(0, MOST_FOUND).map(cardOf) };
    },
    '/v1/resolve': (request) => {
      const held = 'username' in request ? names.get(keyOf(request.username)) : undefined;
      const did = 'did' in request ? base64Of(request.did) : held?.releasedAt ? '' : held?.did;
      if (!did || !state.accounts.get(did)) {
        throw new Refusal(404, 'ERR_NOT_FOUND', 'nobody goes by that name');
      }
      return cardOf(did);
    },

    '/v1/media/presign': ({ key, method }, { url }) => ({
      url: new URL(`/media/${key}?for=${method}`, url).href,
    }),
    // The running app always counts as the newest version.
    '/v1/app-version': ({ platform }, { url }) => ({
      ...{ platform, build: 0, version_name: 'local' },
      url: url.origin,
    }),
  };
}

/** Stores and returns the files behind presigned addresses. */
export const mediaServer = ({ media }: State): Server => ({
  limit: LONGEST_FILE,
  answer({ method, path, url, body }) {
    if (url.searchParams.get('for') !== method.toLowerCase()) {
      throw new Refusal(403, 'ERR_FORBIDDEN', `this address was not made to ${method}`);
    }
    if (method === 'PUT') {
      if (!path.endsWith(`/${createHash('sha256').update(body).digest('hex')}`)) {
        throw new Refusal(400, 'ERR_BAD_REQUEST', 'the bytes are not those of the key');
      }
      media.set([path], body);
      return {};
    }
    const file = media.get(path);
    if (!file) throw new Refusal(404, 'ERR_NOT_FOUND', 'there is no such file');
    return { headers: { 'Content-Type': 'application/octet-stream' }, body: file };
  },
});

const keyOf = (name: string) => name.toLowerCase();
const base64Of = (did: string) => Buffer.from(didHex(did.trim()), 'hex').toString('base64');
