import type { SyncHandle } from "../records/sync-handle";
import type { DeviceAccount } from "../sync-entry";

/** Whatever fails on the way: this device is signed out afterwards. */
export async function signOut({ client, session }: DeviceAccount, sync: Pick<SyncHandle, "stop">): Promise<void> {
  await sync.stop().catch(() => {});
  const signedIn = await session.getSession().catch(() => null);
  // Before the server hears of it, which may take its time to answer.
  await session.clearSession();
  if (signedIn) await client.logout(signedIn.sessionToken).catch(() => {});
}
