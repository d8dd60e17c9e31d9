import { modelName, osName, osVersion } from 'expo-device';

/** Such as "Android", "14" and "M2101". In a browser the last one is its own name. */
export const deviceInfo: {
  readonly osName: string | null;
  readonly osVersion: string | null;
  readonly modelName: string | null;
} = { osName, osVersion, modelName };
