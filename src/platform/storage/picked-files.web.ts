import { fileSystem, pickedFolder } from './file-system.web';
import type * as Phones from './picked-files';
import { forgetAddresses } from './viewable-address.web';

export const isPicked: typeof Phones.isPicked = (uri) => uri.startsWith(pickedFolder);

/**
 * Forgets the files that the user has chosen. Call this when the identity changes, because the next
 * one must not see them.
 */
export const forgetPickedFiles: typeof Phones.forgetPickedFiles = () => {
  forgetAddresses(pickedFolder);
  for (const name of fileSystem.list(pickedFolder)) fileSystem.remove(`${pickedFolder}${name}`);
};
