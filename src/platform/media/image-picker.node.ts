import type * as Phones from './image-picker';

/** In Node no user can take or choose a picture. */
export const mayTakePictures: typeof Phones.mayTakePictures = async () => false;
export const takePicture: typeof Phones.takePicture = async () => null;
export const pickPicture: typeof Phones.pickPicture = async () => null;
