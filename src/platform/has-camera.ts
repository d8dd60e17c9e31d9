/** Every phone has a camera. */
export const hasCamera = async (): Promise<boolean> => true;
