import { readServerAddress } from "../shared/account/server-address";

/** The address of the account server, by the setting QUIMBEL_ACCOUNT_SERVER. */
export function readAccountServer(env: NodeJS.ProcessEnv): string | null {
  const chosen = env["QUIMBEL_ACCOUNT_SERVER"]?.trim();
  if (!chosen) return null;
  const address = readServerAddress(chosen);
  if (address === null) console.error("QUIMBEL_ACCOUNT_SERVER is ignored: it must begin with https://.");
  return address;
}
