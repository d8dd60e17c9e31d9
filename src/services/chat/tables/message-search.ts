import type { Did } from '@/lib/did';
import { NOBODY, receivedDid, storedMessageName } from '@/lib/received-values';
import type { ChatMessage, MessageSearchHit, SentFile } from '@/services/chat/chat-records';
import { mediaFrameReady, parseMedia } from '@/services/chat/codecs/media-frame';
import { mediaItemSize } from '@/services/chat/codecs/media-items';
import { distinctPseudonym } from '@/services/groups/privacy/shared-pseudonyms';
import { decodeBody } from '@/state/db/body-codec';
import type { AccountDb } from '@/state/db/create-account-db';

/**
 * The length of the shortest text that the search index can find, because the index consists of
 * sequences of three characters.
 */
const MIN_INDEXED = 3;

interface HitRow {
  id: string;
  conv_id: string;
  peer_did: string | null;
  group_id: string | null;
  title_cache: string | null;
  body: string | null;
  search_text: string | null;
  ts: number;
  sender: string | null;
  sender_sign_pub: string | null;
  pseudonym: string | null;
  from_me: number;
}

interface SentRow {
  id: string;
  body: string;
  status: ChatMessage['status'] | null;
  ts: number;
}

interface MessageSearchPorts {
  dbWrite<T>(task: () => Promise<T>): Promise<T>;
}

export function createMessageSearch({ dbWrite }: MessageSearchPorts) {
  return {
    /**
     * Finds messages that contain the whole text, in upper or lower case. The best matches come
     * first. Within one conversation, or for one or two characters, the newest do. Such a short
     * search reads all messages and blocks the database, so `isWanted` is asked right before it
     * whether anybody still needs the result.
     */
    async searchMessages(
      db: AccountDb,
      text: string,
      limit = 50,
      conversationId?: string,
      isWanted = () => true,
    ): Promise<MessageSearchHit[]> {
      const query = text.trim();
      if (!query) return [];

      const composed = query.normalize('NFC');
      const isIndexed = [...composed].length >= MIN_INDEXED;
      // Former versions stored letters as they arrived, and some systems write "é" as two
      // characters.
      const spellings = [composed, query, query.normalize('NFD')];
      const forms = [...new Set(isIndexed ? spellings : spellings.flatMap(casesOf))];
      const rows = await dbWrite(async () => {
        if (!isWanted()) return [];
        return db.getAllAsync<HitRow>(
          `SELECT m.id, m.conv_id, c.peer_did, c.group_id, c.title_cache, m.body, m.search_text, m.ts, m.sender,
             m.sender_sign_pub, m.pseudonym, m.from_me
           FROM message m JOIN conversation c ON c.id = m.conv_id
             ${isIndexed ? 'JOIN message_fts ON message_fts.rowid = m.rowid' : ''}
           WHERE (${isIndexed ? 'message_fts MATCH ?' : forms.map(() => CONTAINS).join(' OR ')})
             AND m.undecryptable = 0 ${conversationId ? 'AND m.conv_id = ?' : ''}
           ORDER BY ${isIndexed && !conversationId ? 'message_fts.rank' : 'm.ts DESC'} LIMIT ?`,
          [
            ...(isIndexed ? [forms.map(phrase).join(' OR ')] : forms.map(pattern)),
            ...(conversationId ? [conversationId] : []),
            limit,
          ],
        );
      });
      return rows.map(hitOf);
    },

    /** Newest first. Only the user's own last `scanned` messages are searched. */
    recentSentFiles: (db: AccountDb, count = 20, scanned = 400): Promise<SentFile[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<SentRow>(
          `SELECT id, body, status, ts FROM message
           WHERE from_me = 1 AND undecryptable = 0 AND body IS NOT NULL ORDER BY ts DESC LIMIT ?`,
          [scanned],
        );
        const files: SentFile[] = [];
        for (const row of rows) {
          if (files.length >= count) break;
          const file = sentFileOf(row);
          if (file) files.push(file);
        }
        return files;
      }),

    /**
     * Finds the peer who uses a device. Groups are ignored, although their messages name devices
     * too.
     */
    async peerDidBySenderDevice(db: AccountDb, deviceHex: string): Promise<Did | null> {
      if (!deviceHex) return null;
      const row = await dbWrite(async () => {
        // Handling a push waits for the query below. Without this index, the query would read all
        // messages.
        await db.execAsync('CREATE INDEX IF NOT EXISTS idx_msg_device ON message (order_dev, ts)');
        return db.getFirstAsync<{ peer_did: string }>(
          `SELECT c.peer_did FROM message m JOIN conversation c ON c.id = m.conv_id
           WHERE m.order_dev = ? AND c.peer_did <> '' ORDER BY m.ts DESC LIMIT 1`,
          [deviceHex],
        );
      });
      return receivedDid(row?.peer_did) ?? null;
    },
  };
}

const phrase = (text: string): string => `"${text.replaceAll('"', '""')}"`;

const CONTAINS = "m.search_text LIKE ? ESCAPE '\\'";

/** Without an index, the database ignores the case only of the letters A to Z. */
function casesOf(text: string): string[] {
  const [lower, upper] = [text.toLowerCase(), text.toUpperCase()];
  const isPlain = /^[ -~]*$/.test(text);
  return isPlain ? [text] : [text, lower, upper, upper.slice(0, 1) + lower.slice(1)];
}

const pattern = (text: string): string => `%${text.replace(/[\\%_]/g, '\\$&')}%`;

function hitOf(row: HitRow): MessageSearchHit {
  const text = decodeBody(row.body);
  const sender = receivedDid(row.sender);
  return {
    id: storedMessageName(row.id),
    convId: row.conv_id,
    peerDid: receivedDid(row.peer_did) ?? NOBODY,
    ...(row.title_cache !== null && { convName: row.title_cache }),
    text,
    searchText: row.search_text ?? '',
    isFile: parseMedia(text)?.mediaType === 'file',
    ts: row.ts,
    ...(sender && { sender }),
    ...(row.sender_sign_pub && { senderSignPub: row.sender_sign_pub }),
    ...(row.pseudonym && { pseudonym: pseudonymIn(row, row.pseudonym) }),
    fromMe: row.from_me !== 0,
  };
}

const pseudonymIn = ({ group_id, sender_sign_pub }: HitRow, pseudonym: string): string =>
  group_id && sender_sign_pub ? distinctPseudonym(group_id, sender_sign_pub, pseudonym) : pseudonym;

function sentFileOf({ id, body, status, ts }: SentRow): SentFile | null {
  if (status === 'sending' || status === 'failed') return null;
  const payload = decodeBody(body);
  const frame = parseMedia(payload);
  if (frame?.mediaType !== 'file' || !mediaFrameReady(frame)) return null;
  const { name, mime } = frame;
  return {
    ...{ msgId: storedMessageName(id), payload, name: name || mime },
    ...{ size: mediaItemSize(frame), mime, ts },
  };
}
