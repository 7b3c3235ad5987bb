import { VAULT_CAPABILITIES } from "../../../shared/account/capabilities";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import type { FileSyncSubscribe, KnownRevisions } from "../../../shared/account/vault-frames";
import { utf8Length } from "../../../shared/fs/paths";
import type { EngineInternals } from "./internals";

/** What an entry takes besides its path and revision. */
const ENTRY_OVERHEAD = 8;
/** Room for everything else in the frame, of which the account adds some. */
const FRAME_OVERHEAD = 16 * 1024;

const CAPABILITIES = Object.values(VAULT_CAPABILITIES).filter(
  (name) => name !== VAULT_CAPABILITIES.normalBlobInventory,
);

/** Tells the server what this device has, in as many frames as that takes. */
export function buildSubscribe({ options, manifest }: EngineInternals, vaultKey: string): readonly FileSyncSubscribe[] {
  const { vaultId, deviceId } = options;
  const known = [...manifest.heads()].map(({ path, revId }) => [path, revId] as const);
  const pages = inPages(known);
  return pages.map((page, index) => ({
    type: "file-sync-subscribe",
    vaultId,
    vaultKey,
    deviceId,
    capabilities: CAPABILITIES,
    known: page,
    suppressed: {},
    ...(pages.length > 1 && { inventoryPage: { index, final: index === pages.length - 1 } }),
  }));
}

function inPages(revisions: readonly (readonly [path: string, revId: string])[]): KnownRevisions[] {
  const empty = () => Object.create(null) as Record<string, string>;
  const pages = [empty()];
  let [count, bytes] = [0, FRAME_OVERHEAD];
  for (const [path, revId] of revisions) {
    // Some characters take an escape.
    const size = 2 * utf8Length(path) + revId.length + ENTRY_OVERHEAD;
    if (count === ACCOUNT_LIMITS.maxSubscribeEntries || bytes + size > ACCOUNT_LIMITS.maxSubscribeFrameBytes) {
      pages.push(empty());
      [count, bytes] = [0, FRAME_OVERHEAD];
    }
    pages.at(-1)![path] = revId;
    count += 1;
    bytes += size;
  }
  return pages;
}
