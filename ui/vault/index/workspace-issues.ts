export type WorkspaceIssueCode = "managed-root-suspended" | "unmanaged-content" | "viewer-local-divergence";

export interface WorkspaceIssueEntry {
  readonly path: string;
  readonly entryKind: "file" | "directory" | "unknown";
  /** "present" for what was there already. */
  readonly change: "present" | "created" | "modified" | "deleted" | "renamed";
  /** Only of suspended folders. */
  readonly rootScopeId?: string;
}

/** What a person should know about a shared workspace. Frozen, with its lists. */
export interface WorkspaceIssueStatus {
  readonly kind: "workspace-warning";
  readonly code: WorkspaceIssueCode;
  /** The first of them; `entryCount` tells how many there are, as far as that is known. */
  readonly entries: readonly WorkspaceIssueEntry[];
  readonly entryCount: number;
  readonly truncated: boolean;
  readonly readOnly: boolean;
  readonly actions: readonly ("reveal" | "export")[];
}

const ENTRY_LIMIT = 100;

interface Issue {
  readonly entries: Map<string, WorkspaceIssueEntry>;
  overflow: boolean;
  /** Null when entries were counted that are not kept. */
  exactCount: number | null;
}

/** What is wrong in a shared workspace, each path once and no more than a person can look through. */
export class WorkspaceIssues {
  private readonly issues = new Map<WorkspaceIssueCode, Issue>();

  issue(code: WorkspaceIssueCode): Issue {
    let issue = this.issues.get(code);
    if (!issue) {
      issue = { entries: new Map(), overflow: false, exactCount: 0 };
      this.issues.set(code, issue);
    }
    return issue;
  }

  record(code: WorkspaceIssueCode, entry: WorkspaceIssueEntry): void {
    const issue = this.issue(code);
    issue.exactCount = null;
    if (issue.entries.has(entry.path) || issue.entries.size < ENTRY_LIMIT) issue.entries.set(entry.path, entry);
    else issue.overflow = true;
  }

  replace(code: WorkspaceIssueCode, entries: readonly WorkspaceIssueEntry[]): void {
    const kept = new Map(entries.slice(0, ENTRY_LIMIT).map((entry) => [entry.path, entry]));
    this.issues.set(code, { entries: kept, overflow: entries.length > kept.size, exactCount: entries.length });
  }

  remove(code: WorkspaceIssueCode, path: string): void {
    const issue = this.issue(code);
    issue.entries.delete(path);
    if (!issue.overflow) issue.exactCount = issue.entries.size;
  }

  clear(code?: WorkspaceIssueCode): void {
    if (code) this.issues.delete(code);
    else this.issues.clear();
  }

  status(code: WorkspaceIssueCode): WorkspaceIssueStatus {
    const { entries, overflow, exactCount } = this.issue(code);
    const entryCount = exactCount ?? (overflow ? ENTRY_LIMIT + 1 : entries.size);
    return Object.freeze({
      kind: "workspace-warning",
      code,
      entries: Object.freeze([...entries.values()]),
      entryCount,
      truncated: overflow || entryCount > entries.size,
      readOnly: code === "viewer-local-divergence",
      actions: Object.freeze(code === "managed-root-suspended" ? ["reveal"] : ["reveal", "export"]),
    } satisfies WorkspaceIssueStatus);
  }
}
