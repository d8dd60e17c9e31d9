/**
 * The address under which views and players can open a file. In the browser it differs from the
 * file's own address.
 */
export const viewableAddress = (uri: string): string => uri;
