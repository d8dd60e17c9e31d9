/** Every phone has one. */
export const hasCamera = async (): Promise<boolean> => true;
