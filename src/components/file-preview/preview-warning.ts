/** For the log of a preview, which tells no names of files and no addresses. */
export const warnPreview =
  (text: string, code: string) =>
  (error: unknown): undefined => {
    console.warn(text, { code, name: error instanceof Error ? error.name : 'Error' });
  };
