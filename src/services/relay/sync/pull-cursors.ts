import { chatKv } from '@/core/message-deps';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { PullCursor } from '@/services/store/stored-messages';

const CURSORS = 'chat.cursor.v1.';

/** No longer written, but to be removed. */
const FORMER = ['chat.held.v1.', 'chat.poisonrun.v1.'];

/**
 * Kept for a talk or a group by its address, which several identities of this phone may share. That
 * address can be told from two people, and so tells of them.
 */
const BY_ADDRESS = ['chat.hlc.v1.', 'push.bind.state.v1.', 'push.devtag.v1.'];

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

  async function keysUnder(prefixes: string[]): Promise<string[]> {
    return (await Promise.all(prefixes.map((prefix) => kv().keysWithPrefix(prefix)))).flat();
  }

  /** Cursors once belonged to no identity. They go to the first that asks. */
  async function moveFormer(did: Did): Promise<void> {
    for (const key of await kv().keysWithPrefix(CURSORS)) {
      const session = key.slice(CURSORS.length);
      if (session.includes('.')) continue;
      const cursor = await kv().get(key);
      if (cursor !== null) await kv().set(cursorKeyOf(did, session), cursor);
      await kv().remove(key);
    }
    await kv().removeMany(await keysUnder(FORMER));
  }

  async function clear(did: Did): Promise<void> {
    const own = await keysUnder([CURSORS, ...FORMER].map((prefix) => `${prefix}${didHex(did)}.`));
    const cursors = await kv().keysWithPrefix(CURSORS);
    const others = new Set(cursors.filter((key) => !own.includes(key)).map(addressOf));
    // Nobody can tell whose talk it was that was never pulled. What another identity loses is made anew.
    const named = (await keysUnder(BY_ADDRESS)).filter((key) => !others.has(key.split('.').at(-1)));
    await kv().removeMany([...own, ...named]);
  }

  function moveFormerOnce(did: Did): Promise<void> {
    moved ??= moveFormer(did).catch(() => {
      moved = undefined; // The next one tries again.
    });
    return moved;
  }

  async function loadCursor(did: Did, sessionHex: string): Promise<PullCursor | undefined> {
    await moveFormerOnce(did);
    const cursor = await kv()
      .get(cursorKeyOf(did, sessionHex))
      .catch(() => null);
    return (cursor as PullCursor | null) ?? undefined;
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

    /** Also what other parts keep of the same talks. For an identity that leaves the phone. */
    clearCursorsForDid: (did: Did): Promise<void> =>
      clear(did).catch(logFailure('[cursor] 清除失败:')),
  };
}

/** Whatever is kept under longer keys goes with the cursors. */
export const cursorKeyOf = (did: Did, sessionHex: string): string =>
  `${CURSORS}${didHex(did)}.${sessionHex}`;

const addressOf = (key: string): string | undefined => key.split('.')[4];

export const { loadCursor, saveCursor, withCursor, clearCursorsForDid } = createPullCursors({
  kv: chatKv,
});
