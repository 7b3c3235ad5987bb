/** What is known of an installed file since it was last hashed as a whole. */
export interface InstallIntegrityRecord {
  readonly sha256: string;
  readonly sizeBytes: number;
  readonly mtimeMs: number;
  readonly verifiedByAppVersion: string;
}

export interface IntegrityDecision {
  readonly action: "missing" | "full-hash" | "ok";
  readonly reason:
    | "file-missing"
    | "on-demand"
    | "app-updated"
    | "size-mismatch"
    | "mtime-mismatch"
    | "cheap-check-passed";
}

/** Whether a model's file can be used as it is, or has to be hashed first. */
export function decideIntegrityCheck(request: {
  readonly record: InstallIntegrityRecord;
  /** Null when the file is gone. */
  readonly stat: { readonly sizeBytes: number; readonly mtimeMs: number } | null;
  readonly appVersion: string;
  readonly onDemand?: boolean;
}): IntegrityDecision {
  const { record, stat, appVersion, onDemand = false } = request;
  if (!stat) return { action: "missing", reason: "file-missing" };
  if (onDemand) return { action: "full-hash", reason: "on-demand" };
  if (record.verifiedByAppVersion !== appVersion) return { action: "full-hash", reason: "app-updated" };
  if (stat.sizeBytes !== record.sizeBytes) return { action: "full-hash", reason: "size-mismatch" };
  if (stat.mtimeMs !== record.mtimeMs) return { action: "full-hash", reason: "mtime-mismatch" };
  return { action: "ok", reason: "cheap-check-passed" };
}

export function outcomeOfFullHash(expectedSha256: string, actualSha256: string): "verified" | "verification-failed" {
  return expectedSha256 === actualSha256 ? "verified" : "verification-failed";
}
