/** Every phone has a microphone. */
export const hasMicrophone = async (): Promise<boolean> => true;
