import { modelName, osName, osVersion } from 'expo-device';

/** For example "Android", "14" and "M2101". In a browser `modelName` is the browser's name. */
export const deviceInfo: {
  readonly osName: string | null;
  readonly osVersion: string | null;
  readonly modelName: string | null;
} = { osName, osVersion, modelName };
