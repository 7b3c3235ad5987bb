import { isInFolder, splitPath } from "../../../shared/fs/paths";
import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import type { ManagedRoot, ObservedPath, WorkspacePolicy } from "../data-layer/workspace/workspace-context";
import { canonicalPath } from "./path-rules";
import type { ObservedChange } from "./ports";
import {
  type WorkspaceIssueCode,
  type WorkspaceIssueEntry,
  type WorkspaceIssueStatus,
  WorkspaceIssues,
} from "./workspace-issues";

/** Where a path lies in a shared workspace. */
export interface ObservedPathClass {
  readonly kind: Exclude<ObservedPath["kind"], "workspace-root">;
  /** Of what lies outside: the outermost entry that does, empty for the workspace itself. */
  readonly boundaryPath?: string;
  readonly root?: ManagedRoot;
}

const LOCAL_STATE = ".quimbel";

export function classifyObservedPath(policy: WorkspacePolicy, path: string): ObservedPathClass {
  if (isInFolder(path, LOCAL_STATE)) return { kind: "local-state" };
  const kind = kindOf(policy, path);
  if (kind === "workspace-root" || path === "") return { kind: "outside", boundaryPath: "" };
  if (kind === "outside") return { kind, boundaryPath: boundaryOf(policy, path) };
  const root = policy.roots.find(({ localMountPath }) => isInFolder(path, localMountPath));
  return { kind, ...(root && { root }) };
}

function kindOf(policy: WorkspacePolicy, path: string): ObservedPath["kind"] {
  try {
    return policy.resolveObservedPath(path).kind;
  } catch {
    return "outside";
  }
}

/** People move whole folders into a workspace; one line for each says enough. */
function boundaryOf(policy: WorkspacePolicy, path: string): string {
  const { subdir } = splitPath(path);
  return subdir !== "" && kindOf(policy, subdir) === "outside" ? boundaryOf(policy, subdir) : path;
}

export interface SharedFoldersPorts {
  readonly fs: Pick<IVaultFs, "list" | "stat">;
  onWorkspaceStatus?(status: WorkspaceIssueStatus): void;
  onManagedRootSuspended?(root: ManagedRoot): void;
}

/** What of the observed changes the index may take in. */
export interface AdmittedChanges {
  readonly changes: Map<string, ObservedChange>;
  /** Folders above the shared ones changed, or a shared one itself: they have to be looked at again. */
  readonly rootsChanged: boolean;
}

/**
 * Watches over the shape of a shared workspace: only the folders that are shared belong to it. The rest is left alone
 * on the disk, and reported.
 */
export class SharedFoldersGuard {
  private readonly issues = new WorkspaceIssues();
  private readonly suspended = new Set<string>();
  /** The status last told for each code, as text. */
  private readonly published = new Map<WorkspaceIssueCode, string>();

  constructor(private readonly ports: SharedFoldersPorts) {}

  admit(policy: WorkspacePolicy, observed: ReadonlyMap<string, ObservedChange>): AdmittedChanges {
    const changes = new Map<string, ObservedChange>();
    let rootsChanged = false;
    const look = (path: string, change: ObservedChange) => {
      const { kind, boundaryPath, root } = classifyObservedPath(policy, path);
      const name = typeof change === "string" ? change : "renamed";
      if (kind === "outside") {
        if (policy.roots.length > 0) this.reportUnmanagedContent(boundaryPath ?? "", name);
        return false;
      }
      if (kind === "managed-ancestor" || kind === "managed-root") rootsChanged = true;
      if (kind === "managed-root" && root && (change === "deleted" || !isActive(root))) this.reportSuspendedRoot(root);
      if (kind === "managed-content") {
        if (!root || !isActive(root)) return false;
        if (policy.role === "viewer") this.reportViewerDivergence(path, name);
      }
      return kind === "managed-content" || kind === "local-state";
    };
    for (const [path, change] of observed) {
      if (typeof change === "string") {
        if (look(path, change)) changes.set(path, change);
        continue;
      }
      const { from, to } = change.renamed;
      // What comes from outside is not reported a second time under its old name.
      const [fromInside, toInside] = [
        classifyObservedPath(policy, from).kind !== "outside" && look(from, change),
        look(to, change),
      ];
      if (fromInside && toInside) changes.set(to, change);
      else if (fromInside) changes.set(from, "deleted");
      else if (toInside) changes.set(to, "created");
    }
    return { changes, rootsChanged };
  }

  /** Looks where the shared folders are, and at what lies beside them. Answers with those that are there. */
  async evaluateManagedRoots(policy: WorkspacePolicy, signal?: AbortSignal): Promise<string[]> {
    signal?.throwIfAborted();
    // A shared workspace opens before anybody knows its folders.
    if (policy.roots.length === 0) return [];
    const parents = new Set([""]);
    for (const { localMountPath } of policy.roots) {
      for (let { subdir } = splitPath(localMountPath); subdir !== ""; { subdir } = splitPath(subdir))
        parents.add(subdir);
    }
    const unmanaged = new Map<string, WorkspaceIssueEntry>();
    for (const folder of parents) {
      for (const { path, kind } of await this.listQuietly(folder)) {
        const { boundaryPath } = classifyObservedPath(policy, canonicalPath(path));
        const entryKind = kind === "dir" ? "directory" : "file";
        if (boundaryPath) unmanaged.set(boundaryPath, { path: boundaryPath, entryKind, change: "present" });
      }
      signal?.throwIfAborted();
    }
    this.issues.replace("unmanaged-content", [...unmanaged.values()]);
    if (unmanaged.size > 0 || this.published.has("unmanaged-content")) this.publish("unmanaged-content");

    const present: string[] = [];
    for (const root of policy.roots) {
      if (!isActive(root)) this.reportSuspendedRoot(root);
      else {
        const stat = await this.ports.fs.stat(root.localMountPath).catch(() => null);
        signal?.throwIfAborted();
        if (stat?.kind === "dir") present.push(root.localMountPath);
        else this.reportSuspendedRoot(root);
      }
    }
    return present;
  }

  /** After a change of what is shared: everything is looked at anew. */
  async refresh(policy: WorkspacePolicy | null): Promise<string[]> {
    this.suspended.clear();
    this.issues.clear("managed-root-suspended");
    this.issues.clear("unmanaged-content");
    const present = policy ? await this.evaluateManagedRoots(policy) : [];
    if (this.published.has("managed-root-suspended")) this.publish("managed-root-suspended");
    return present;
  }

  private reportSuspendedRoot(root: ManagedRoot): void {
    const { rootScopeId, localMountPath: path } = root;
    if (this.suspended.has(rootScopeId)) return;
    this.suspended.add(rootScopeId);
    this.issues.record("managed-root-suspended", { path, entryKind: "directory", change: "present", rootScopeId });
    this.ports.onManagedRootSuspended?.(root);
    this.publish("managed-root-suspended");
  }

  private reportUnmanagedContent(path: string, change: WorkspaceIssueEntry["change"]): void {
    if (path === "") return;
    this.issues.record("unmanaged-content", { path, entryKind: "unknown", change });
    this.publish("unmanaged-content");
  }

  private reportViewerDivergence(path: string, change: WorkspaceIssueEntry["change"]): void {
    this.issues.record("viewer-local-divergence", { path, entryKind: "unknown", change });
    this.publish("viewer-local-divergence");
  }

  private publish(code: WorkspaceIssueCode): void {
    const status = this.issues.status(code);
    const text = JSON.stringify(status);
    if (this.published.get(code) === text) return;
    this.published.set(code, text);
    this.ports.onWorkspaceStatus?.(status);
  }

  private async listQuietly(folder: string): Promise<VaultFsEntry[]> {
    const entries: VaultFsEntry[] = [];
    try {
      for await (const entry of this.ports.fs.list(folder)) entries.push(entry);
    } catch {
      // Nothing can be said of what lies there.
    }
    return entries;
  }
}

function isActive({ state = "active" }: ManagedRoot): boolean {
  return state === "active";
}
