export interface ZipEntry {
  /** The segments are separated by "/". A folder's path may end in "/". */
  path: string;
  /** The unpacked size in bytes, as stated by the archive. */
  size: number;
  isDirectory: boolean;
  isEncrypted: boolean;
}

/**
 * Reads an archive in pieces, never as a whole. Rejects with "ERR_PASSWORD_REQUIRED",
 * "ERR_WRONG_PASSWORD", "ERR_UNSUPPORTED_ENCRYPTION", "ERR_SIZE_LIMIT", "ERR_CORRUPT_ARCHIVE" or
 * "ERR_CANCELLED", or with a code of the file system.
 */
export interface ZipModule {
  listContents(archive: string): Promise<ZipEntry[]>;
  /** Checks the password by unpacking an encrypted entry, without storing it. */
  verifyPasswordLimited(archive: string, password: string, maxBytes: number): Promise<true>;
  /** Unpacks one entry. Its path is appended to `folder`, which has to end in "/". */
  unzipLimited(
    archive: string,
    folder: string,
    path: string,
    maxBytes: number,
    password?: string,
  ): Promise<void>;
  /** The running operation rejects with "ERR_CANCELLED". */
  cancel(): Promise<void>;
}

export const loadZipModule = async (): Promise<ZipModule> =>
  (await import('./zip-archives')).zipArchives;
