/** Signs out when this device was removed from its identity. Nothing looks for that yet. */
export function useDeviceRemovalWatch(): void {}
