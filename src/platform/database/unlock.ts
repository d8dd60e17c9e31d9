/** Lets SQLite3 Multiple Ciphers write the same files as the phones' SQLCipher 4. */
export const SQLCIPHER_FORMAT = "PRAGMA cipher = 'sqlcipher'; PRAGMA legacy = 4;";

/** The first statements on a connection. Only a read shows whether the key fits. */
export const unlockWith = (key: string) =>
  `PRAGMA key = "x'${key}'"; SELECT count(*) FROM sqlite_master;`;
