import type * as Phones from './image-picker';

/** Nobody is there who could take or choose a picture. */
export const mayTakePictures: typeof Phones.mayTakePictures = async () => false;
export const takePicture: typeof Phones.takePicture = async () => null;
export const pickPicture: typeof Phones.pickPicture = async () => null;
