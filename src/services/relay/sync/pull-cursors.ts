import { chatKv, type MessageDeps } from '@/core/message-deps';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { receivedCursor } from '@/services/store/received-cursor';
import type { PullCursor } from '@/services/store/stored-messages';

const CURSORS = 'chat.cursor.v1.';

/**
 * Storage keys that only older versions of the app used. Their entries are removed. The last kind
 * are counters that didn't name their identity.
 */
const FORMER = /^chat\.(held\.v1\.|poisonrun\.v1\.|cursors-reviewed\.v1$|seq\.v1\.[0-9a-f]{64}$)/;

/**
 * Storage keys that contain the address of a conversation or group. Such an address shows which
 * people wrote to each other, so these entries are removed with an identity, unless another
 * identity on this phone uses the same address.
 */
const BY_ADDRESS = ['chat.hlc.v1.', 'push.bind.state.v1.', 'push.devtag.v1.'];

/**
 * Entries with this prefix may name the removed identity's device. So they are removed even if
 * another identity on this phone is in the same group: it writes new ones.
 */
const WITH_DEVICE = 'push.bind.state.v1.';

interface PullCursorPorts {
  kv(): MessageDeps['kv'];
}

/**
 * Remembers for each identity how far each conversation and group was pulled from its store. Losing
 * a cursor does no harm: its pages are pulled again, and known messages are left out.
 */
export function createPullCursors({ kv }: PullCursorPorts) {
  let moved: Promise<void> | undefined;

  const formerKeys = async (): Promise<string[]> =>
    (await kv().keysWithPrefix('chat.')).filter((key) => FORMER.test(key));

  /**
   * Assigns cursors from older versions of the app to an identity. These cursors don't name one, so
   * the first identity that asks gets them.
   */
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

  async function clear(did: Did, kept: readonly string[]): Promise<void> {
    const cursors = await kv().keysWithPrefix(CURSORS);
    const isOwn = (key: string) => key.startsWith(cursorKeyOf(did, ''));
    const own = cursors.filter(isOwn);
    const ownAddresses = new Set(own.map(addressOf));
    const others = new Set([...kept, ...cursors.filter((key) => !isOwn(key)).map(addressOf)]);
    // Whether an entry whose key contains the address of a conversation or group stays when the
    // identity is removed: only if another identity on this phone uses that address. The app
    // creates removed entries again when it needs them.
    const isLeft = (key: string) => {
      const address = key.split('.').at(-1);
      return others.has(address) && !(key.startsWith(WITH_DEVICE) && ownAddresses.has(address));
    };
    const named = await Promise.all(BY_ADDRESS.map((prefix) => kv().keysWithPrefix(prefix)));
    const gone = named.flat().filter((key) => !isLeft(key));
    await kv().removeMany([...own, ...gone, ...(await formerKeys())]);
  }

  function moveFormerOnce(did: Did): Promise<void> {
    moved ??= moveFormer(did).catch(() => {
      moved = undefined; // The next `loadCursor` tries again to convert older versions' cursors.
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

    /** Runs a pull that continues where the last one ended, and remembers how far it has come. */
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
     * When an identity is removed from this phone, removes its cursors. Also removes other stored
     * entries about conversations and groups that no other identity here takes part in. `kept` has
     * the addresses of the other identities' groups.
     */
    clearCursorsForDid: (did: Did, kept: readonly string[] = []): Promise<void> =>
      clear(did, kept).catch(logFailure('[cursor] 清除失败:')),
  };
}

/**
 * The storage key of a cursor. With an empty `sessionHex`, the beginning that the keys of all the
 * identity's cursors share.
 */
export const cursorKeyOf = (did: Did, sessionHex: string): string =>
  `${CURSORS}${didHex(did)}.${sessionHex}`;

const addressOf = (key: string): string | undefined => key.split('.')[4];

export const { loadCursor, saveCursor, withCursor, clearCursorsForDid } = createPullCursors({
  kv: chatKv,
});
