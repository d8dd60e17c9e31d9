export interface ZipEntry {
  /** Its folders are separated by "/"; that of a folder itself may end in one. */
  path: string;
  /** Bytes, unpacked, as the archive states them. */
  size: number;
  isDirectory: boolean;
  isEncrypted: boolean;
}

/**
 * Reads archives where needed, and never as a whole. Fails with "ERR_PASSWORD_REQUIRED",
 * "ERR_WRONG_PASSWORD", "ERR_UNSUPPORTED_ENCRYPTION", "ERR_SIZE_LIMIT", "ERR_CORRUPT_ARCHIVE" or
 * "ERR_CANCELLED", and with the file system's codes.
 */
export interface ZipModule {
  listContents(archive: string): Promise<ZipEntry[]>;
  /** Unpacks a locked entry, to be sure, and keeps nothing of it. */
  verifyPasswordLimited(archive: string, password: string, maxBytes: number): Promise<true>;
  /** Writes one entry below the folder, which ends in "/", at its own path. */
  unzipLimited(
    archive: string,
    folder: string,
    path: string,
    maxBytes: number,
    password?: string,
  ): Promise<void>;
  /** What is under way fails with "ERR_CANCELLED". */
  cancel(): Promise<void>;
}

export const loadZipModule = async (): Promise<ZipModule> =>
  (await import('./zip-archives')).zipArchives;
