import { fileSystem, pickedFolder } from './file-system.web';
import type * as Phones from './picked-files';
import { forgetAddresses } from './viewable-address.web';

export const isPicked: typeof Phones.isPicked = (uri) => uri.startsWith(pickedFolder);

/** What one identity has chosen is no business of the next. */
export const forgetPickedFiles: typeof Phones.forgetPickedFiles = () => {
  forgetAddresses(pickedFolder);
  for (const name of fileSystem.list(pickedFolder)) fileSystem.remove(`${pickedFolder}${name}`);
};
