/** The address under which views and players find a file. In the browser it isn't the file's own. */
export const viewableAddress = (uri: string): string => uri;
