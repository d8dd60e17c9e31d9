const REFUSED_BY_USER = 4001;
/** What else wallets say for it: to the connection, its chains, its methods or its events. */
const ALSO_REFUSED = [5000, 5001, 5002, 5003];

export const walletRefusal = (message = 'The user refused.') =>
  Object.assign(new Error(message), { code: REFUSED_BY_USER });

/** Whether the user said no in the wallet. */
export const isWalletRefusal = (error: unknown): boolean => Object(error).code === REFUSED_BY_USER;

/** Wallets throw what they like; callers get an `Error`, and one code for a refusal. */
export function walletError(thrown: unknown): unknown {
  const { code, message } = Object(thrown) as { code?: unknown; message?: unknown };
  if (ALSO_REFUSED.includes(Number(code))) return walletRefusal(String(message));
  return thrown instanceof Error ? thrown : Object.assign(new Error(String(message)), { code });
}
