/**
 * The address of the account server, by the setting QUIMBEL_ACCOUNT_SERVER. Beyond this computer its line must be
 * encrypted.
 */
export function readAccountServer(env: NodeJS.ProcessEnv): string | null {
  const chosen = env["QUIMBEL_ACCOUNT_SERVER"]?.trim();
  if (!chosen) return null;
  const address = URL.canParse(chosen) ? new URL(chosen) : null;
  const isHere = address !== null && ["127.0.0.1", "localhost"].includes(address.hostname);
  if (address?.protocol === "https:" || (isHere && address.protocol === "http:")) return chosen.replace(/\/+$/, "");
  console.error("QUIMBEL_ACCOUNT_SERVER is ignored: it must begin with https://.");
  return null;
}
