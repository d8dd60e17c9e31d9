/** Logs a warning about a preview without file names or addresses. */
export const warnPreview =
  (text: string, code: string) =>
  (error: unknown): undefined => {
    console.warn(text, { code, name: error instanceof Error ? error.name : 'Error' });
  };
