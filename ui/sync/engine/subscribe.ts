import { VAULT_CAPABILITIES } from "../../../shared/account/capabilities";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import type { FileSyncSubscribe } from "../../../shared/account/vault-frames";
import { utf8Length } from "../../../shared/fs/paths";
import { Slices } from "../../../shared/slices";
import type { EngineInternals } from "./internals";

/** What an entry takes besides its path and revision. */
const ENTRY_OVERHEAD = 8;
/** The server soon closes a socket that doesn't say what it is for, and a line may be slow. */
const FIRST_FRAME_BYTES = 64 * 1024;
/** Room for everything else in the frame, of which the account adds some. */
const FRAME_OVERHEAD = 16 * 1024;

const CAPABILITIES = Object.values(VAULT_CAPABILITIES).filter(
  (name) => name !== VAULT_CAPABILITIES.normalBlobInventory,
);

/** Tells the server what this device has, in as many frames as that takes. */
export async function buildSubscribe(
  { options, manifest, setAside }: EngineInternals,
  vaultKey: string,
): Promise<readonly FileSyncSubscribe[]> {
  const { vaultId, deviceId } = options;
  const known = [...manifest.heads()].map(({ path, revId }) => ["known", path, revId] as const);
  const suppressed = Object.entries(await setAside.forServer()).map(
    ([path, revId]) => ["suppressed", path, revId] as const,
  );
  const pages = await inPages([...known, ...suppressed]);
  return pages.map((page, index) => ({
    type: "file-sync-subscribe",
    vaultId,
    vaultKey,
    deviceId,
    capabilities: CAPABILITIES,
    ...page,
    ...(pages.length > 1 && { inventoryPage: { index, final: index === pages.length - 1 } }),
  }));
}

type Revision = readonly [list: "known" | "suppressed", path: string, revId: string];

async function inPages(revisions: readonly Revision[]): Promise<Record<Revision[0], Record<string, string>>[]> {
  const empty = () => Object.create(null) as Record<string, string>;
  const pages = [{ known: empty(), suppressed: empty() }];
  let [count, bytes] = [0, FRAME_OVERHEAD];
  const slices = new Slices();
  for (const [list, path, revId] of revisions) {
    if (slices.due()) await slices.rest();
    // Some characters take an escape.
    const size = 2 * utf8Length(path) + revId.length + ENTRY_OVERHEAD;
    const mostBytes = pages.length === 1 ? FIRST_FRAME_BYTES : ACCOUNT_LIMITS.maxSubscribeFrameBytes;
    if (count === ACCOUNT_LIMITS.maxSubscribeEntries || bytes + size > mostBytes) {
      pages.push({ known: empty(), suppressed: empty() });
      [count, bytes] = [0, FRAME_OVERHEAD];
    }
    pages.at(-1)![list][path] = revId;
    count += 1;
    bytes += size;
  }
  return pages;
}
