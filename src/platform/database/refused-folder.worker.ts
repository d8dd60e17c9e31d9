import './database.worker';

// This worker stands for Safari 17, which sometimes refuses to open a folder that exists.
const { prototype } = FileSystemDirectoryHandle;
const { getDirectoryHandle } = prototype;
prototype.getDirectoryHandle = async function (name, options) {
  if (!options?.create) throw new DOMException('Context has stopped', 'InvalidStateError');
  return getDirectoryHandle.call(this, name, options);
};
