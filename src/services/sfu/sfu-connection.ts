// Calls are not available yet, so there is no way to them that could be prepared.

export async function prewarmSfu(): Promise<void> {}

export function invalidateCallPrewarm(): void {}
