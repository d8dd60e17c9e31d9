/** Logs a problem with a preview, but not the file's name or address. */
export const warnPreview =
  (text: string, code: string) =>
  (error: unknown): undefined => {
    console.warn(text, { code, name: error instanceof Error ? error.name : 'Error' });
  };
