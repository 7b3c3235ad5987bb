import type { SyncHandle } from "../records/sync/sync-handle";
import { rememberOwnSignOut } from "./signed-out-notice";
import type { DeviceAccount } from "./sync-entry";

/** Whatever fails on the way: this device is signed out afterwards. */
export async function signOut(
  { client, session }: DeviceAccount,
  sync: Pick<SyncHandle, "flushLiveDocs" | "stop">,
): Promise<void> {
  // The last words still leave: whoever signs out here may go on at another device.
  await sync.flushLiveDocs().catch(() => {});
  await sync.stop().catch(() => {});
  rememberOwnSignOut(true);
  const signedIn = await session.getSession().catch(() => null);
  // Before the server hears of it, which may take its time to answer.
  await session.clearSession();
  if (signedIn) await client.logout(signedIn.sessionToken).catch(() => {});
}
