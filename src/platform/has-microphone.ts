/** Every phone has one. */
export const hasMicrophone = async (): Promise<boolean> => true;
