import { fileSystem, pickedFolder } from './file-system.web';
import type * as Phones from './picked-files';
import { forgetAddresses } from './viewable-address.web';

export const isPicked: typeof Phones.isPicked = (uri) => uri.startsWith(pickedFolder);

/** To be called when the identity changes: the next one must not see these files. */
export const forgetPickedFiles: typeof Phones.forgetPickedFiles = () => {
  forgetAddresses(pickedFolder);
  for (const name of fileSystem.list(pickedFolder)) fileSystem.remove(`${pickedFolder}${name}`);
};
