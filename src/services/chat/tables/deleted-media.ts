import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { unpackPayload } from '@/services/chat/message-payload';
import { dbWrite } from '@/state/db/account-db';
import { decodeBody, encodeBody } from '@/state/db/body-codec';
import type { AccountDb } from '@/state/db/create-account-db';

/**
 * Files that a deleted message may have left on this device. The database records them when the
 * message is deleted.
 */
export interface DeletedMedia {
  id: number;
  /**
   * The body of the message, which names its media. Null if another message has the same body, for
   * example after forwarding, because that one still needs the files.
   */
  text: string | null;
  /** The local files that the message was sent from, as paths within the documents folder. */
  files: readonly string[];
  /** The picture of the message's link card. */
  picture: FrameMediaRef | undefined;
}

interface Row {
  id: number;
  body: string | null;
  payload: string | null;
}

/** Selects bodies that are more than plain text. `encodeBody` gives them this first character. */
const IS_FRAMED = 'body >= char(1) AND body < char(2)';

/** Lists the media of deleted messages, without the files that other messages still use. */
export const listDeletedMedia = (db: AccountDb): Promise<DeletedMedia[]> =>
  dbWrite(async () => {
    const rows = await db.getAllAsync<Row>('SELECT id, body, payload FROM deleted_media');
    if (rows.length === 0) return [];
    const media = rows.map(({ id, body, payload }) => {
      const { pendingMediaUris = [], mediaUri, linkPreview } = unpackPayload(payload);
      const files = [...pendingMediaUris, ...(mediaUri ? [mediaUri] : [])];
      return { id, text: decodeBody(body), files, picture: linkPreview?.image };
    });
    const texts = await db.getAllAsync<{ value: string }>(
      `SELECT DISTINCT value FROM json_each(?)
       WHERE value NOT IN (SELECT body FROM message WHERE ${IS_FRAMED})`,
      [JSON.stringify(media.map(({ text }) => encodeBody(text)))],
    );
    // The relay may return a group message to its author before it confirms it. The row from before
    // sending is then deleted, but the returned message still uses its files.
    const files = await db.getAllAsync<{ value: string }>(
      `SELECT DISTINCT value FROM json_each(?) WHERE NOT EXISTS (
         SELECT 1 FROM message WHERE from_me = 1 AND instr(payload, value)
       )`,
      [JSON.stringify(media.flatMap(({ files }) => files))],
    );
    const goneTexts = new Set(texts.map(({ value }) => decodeBody(value)));
    const goneFiles = new Set(files.map(({ value }) => value));
    return media.map((each) => ({
      ...each,
      text: goneTexts.has(each.text) ? each.text : null,
      files: each.files.filter((file) => goneFiles.has(file)),
    }));
  });

/** Removes the records of deleted messages' media, once the files themselves are deleted. */
export const forgetDeletedMedia = (db: AccountDb, ids: readonly number[]): Promise<void> =>
  dbWrite(async () => {
    const sql = 'DELETE FROM deleted_media WHERE id IN (SELECT value FROM json_each(?))';
    await db.runAsync(sql, [JSON.stringify(ids)]);
  });
