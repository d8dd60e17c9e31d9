/** Makes SQLite3 Multiple Ciphers use the file format of SQLCipher 4, which phones use. */
export const SQLCIPHER_FORMAT = "PRAGMA cipher = 'sqlcipher'; PRAGMA legacy = 4;";

/**
 * Gives a new connection its key. SQLite only notices a wrong key when it reads, which the last
 * statement does.
 */
export const unlockWith = (key: string) =>
  `PRAGMA key = "x'${key}'"; SELECT count(*) FROM sqlite_master;`;
