import { chatKv } from '@/core/message-deps';
import { type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { isFarAhead, receivedCursor } from '@/services/store/received-cursor';
import type { PullCursor } from '@/services/store/stored-messages';

const CURSORS = 'chat.cursor.v1.';

/** Former versions believed every cursor. Behind a false one, nothing of the talk was found again. */
const REVIEWED = 'chat.cursors-reviewed.v1';

/** No longer written, but to be removed. The last are counters that didn't say whose they are. */
const FORMER = /^chat\.(held\.v1\.|poisonrun\.v1\.|seq\.v1\.[0-9a-f]{64}$)/;

/**
 * Kept for a talk or a group by its address, which several identities of this phone may share. That
 * address can be told from two people, and so tells of them.
 */
const BY_ADDRESS = ['chat.hlc.v1.', 'push.bind.state.v1.', 'push.devtag.v1.'];

/** Of these, the one that also has the device that wrote it last. The next to write makes it anew. */
const WITH_DEVICE = 'push.bind.state.v1.';

interface PullCursorPorts {
  kv(): {
    get(key: string): Promise<unknown>;
    set(key: string, value: unknown): Promise<void>;
    remove(key: string): Promise<void>;
    keysWithPrefix(prefix: string): Promise<string[]>;
    removeMany(keys: string[]): Promise<void>;
  };
}

/**
 * How far each session and group was pulled from its store, for each identity. A cursor that is
 * lost only makes pages come again, and messages that are known already are left out.
 */
export function createPullCursors({ kv }: PullCursorPorts) {
  let moved: Promise<void> | undefined;

  const formerKeys = async (): Promise<string[]> =>
    (await kv().keysWithPrefix('chat.')).filter((key) => FORMER.test(key));

  /** Cursors once belonged to no identity. They go to the first that asks. */
  async function moveFormer(did: Did): Promise<void> {
    for (const key of await kv().keysWithPrefix(CURSORS)) {
      const session = key.slice(CURSORS.length);
      if (session.includes('.')) continue;
      const cursor = await kv().get(key);
      if (cursor !== null) await kv().set(cursorKeyOf(did, session), cursor);
      await kv().remove(key);
    }
    await kv().removeMany(await formerKeys());
  }

  async function reviewOnce(): Promise<void> {
    if (await kv().get(REVIEWED)) return;
    for (const key of await kv().keysWithPrefix(CURSORS)) {
      const stored = await kv().get(key).catch(nothingIfDamaged);
      // Some hold a scan, which has come further than the cursor.
      const cursor = receivedCursor(Object(stored).next ?? stored);
      if (cursor && isFarAhead(cursor)) await kv().remove(key);
    }
    await kv().set(REVIEWED, true);
  }

  async function clear(did: Did, kept: readonly string[]): Promise<void> {
    const cursors = await kv().keysWithPrefix(CURSORS);
    const isOwn = (key: string) => key.startsWith(cursorKeyOf(did, ''));
    const own = cursors.filter(isOwn);
    const ownAddresses = new Set(own.map(addressOf));
    const others = new Set([...kept, ...cursors.filter((key) => !isOwn(key)).map(addressOf)]);
    // Nobody can tell whose talk it was that was never pulled. Its clock is made anew.
    const isLeft = (key: string) => {
      const address = key.split('.').at(-1);
      return others.has(address) && !(key.startsWith(WITH_DEVICE) && ownAddresses.has(address));
    };
    const named = await Promise.all(BY_ADDRESS.map((prefix) => kv().keysWithPrefix(prefix)));
    const gone = named.flat().filter((key) => !isLeft(key));
    await kv().removeMany([...own, ...gone, ...(await formerKeys())]);
  }

  function moveFormerOnce(did: Did): Promise<void> {
    moved ??= (async () => {
      await moveFormer(did);
      await reviewOnce();
    })().catch(() => {
      moved = undefined; // The next one tries again.
    });
    return moved;
  }

  async function loadCursor(did: Did, sessionHex: string): Promise<PullCursor | undefined> {
    await moveFormerOnce(did);
    const cursor = await kv()
      .get(cursorKeyOf(did, sessionHex))
      .catch(() => null);
    return receivedCursor(cursor);
  }

  const saveCursor = (did: Did, sessionHex: string, cursor: PullCursor): Promise<void> =>
    kv().set(cursorKeyOf(did, sessionHex), cursor).catch(logFailure('[cursor] 保存失败:'));

  return {
    loadCursor,
    saveCursor,

    /** Goes on where the last pull ended, and remembers how far this one came. */
    async withCursor<T extends { nextCursor?: PullCursor | undefined }>(
      did: Did,
      sessionHex: string,
      pull: (cursor: PullCursor | undefined) => Promise<T>,
    ): Promise<T> {
      const result = await pull(await loadCursor(did, sessionHex));
      if (result.nextCursor) await saveCursor(did, sessionHex, result.nextCursor);
      return result;
    },

    /**
     * Also what other parts keep of the same talks. For an identity that leaves the phone. `kept` are
     * addresses of groups that others on it are in.
     */
    clearCursorsForDid: (did: Did, kept: readonly string[] = []): Promise<void> =>
      clear(did, kept).catch(logFailure('[cursor] 清除失败:')),
  };
}

/** Whatever is kept under longer keys goes with the cursors. */
export const cursorKeyOf = (did: Did, sessionHex: string): string =>
  `${CURSORS}${didHex(did)}.${sessionHex}`;

const addressOf = (key: string): string | undefined => key.split('.')[4];

export const { loadCursor, saveCursor, withCursor, clearCursorsForDid } = createPullCursors({
  kv: chatKv,
});
