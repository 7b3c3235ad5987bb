import { isHiddenVaultPath, isInFolder } from "../../shared/fs/paths";
import { showToast } from "../kit/toast";
import { NOT_SHARED } from "../records/sync/constants";
import { shellActions } from "../records/workspace/shell-actions";
import type { WorkspaceIssueCode, WorkspaceIssueStatus } from "../vault/index/workspace-issues";

/** Files are copied one after the other, and a folder that is being moved is gone for a moment. */
const SETTLE_MS = 1000;

const MESSAGES: Readonly<Record<WorkspaceIssueCode, (what: string) => string>> = {
  "managed-root-suspended": (what) =>
    `Moved or deleted on this device: ${what}. What is still shared with you comes back.`,
  "unmanaged-content": (what) => `Not shared: ${what}. Only what lies in the shared folders is.`,
  "viewer-local-divergence": (what) =>
    `Changed on this device only: ${what}. You can read the shared files, but not change them for others.`,
};

const latest = new Map<WorkspaceIssueCode, readonly string[]>();
let settling: ReturnType<typeof setTimeout> | undefined;

/** Says what of somebody else's shared folders isn't shared: each file and folder once, those of a moment together. */
export function tellOfUnshared({ code, entries }: WorkspaceIssueStatus, vaultKey: string): void {
  latest.set(
    code,
    entries.map(({ path }) => path),
  );
  clearTimeout(settling);
  settling = setTimeout(() => {
    const gone = latest.get("managed-root-suspended") ?? [];
    for (const [issue, paths] of latest) {
      // A folder that is gone has taken its files along.
      const isToTell = (path: string) =>
        !isHiddenVaultPath(path) &&
        // Whoever put it there has said so.
        !path.split("/").some((name) => name.endsWith(NOT_SHARED)) &&
        !gone.some((folder) => path !== folder && isInFolder(path, folder));
      showNews(issue, paths.filter(isToTell), vaultKey);
    }
    latest.clear();
  }, SETTLE_MS);
}

function showNews(code: WorkspaceIssueCode, paths: readonly string[], vaultKey: string): void {
  // What lies beside the shared folders may stay there for good, and is no news at the next start.
  const store = code === "unmanaged-content" ? localStorage : sessionStorage;
  const key = `quimbel-unshared:${code}:${vaultKey}`;
  const told = new Set(store.getItem(key)?.split("\n"));
  const news = paths.filter((path) => !told.has(path));
  store.setItem(key, paths.join("\n"));
  if (news.length === 0) return;
  showToast({
    message: MESSAGES[code](news.length === 1 ? `“${news[0]}”` : `${news.length} files and folders`),
    // There, the shared version can be brought back.
    ...(code === "viewer-local-divergence" && {
      action: {
        label: "Open sync settings",
        onClick: () => shellActions.shellNavigate?.("settings", { section: "sync" }),
      },
    }),
    ...(news.length > 1 && { detail: { label: "Which ones?", text: news.join("\n") } }),
    duration: 12_000,
  });
}
