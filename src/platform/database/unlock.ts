/** Makes SQLite3 Multiple Ciphers use the file format of SQLCipher 4, which phones use. */
export const SQLCIPHER_FORMAT = "PRAGMA cipher = 'sqlcipher'; PRAGMA legacy = 4;";

/** The first statements on a connection. A wrong key is noticed only by the read at the end. */
export const unlockWith = (key: string) =>
  `PRAGMA key = "x'${key}'"; SELECT count(*) FROM sqlite_master;`;
