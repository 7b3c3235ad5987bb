const MOST_RECORDS = 2000;

interface StorageDiagnostic {
  readonly ts: number;
  readonly event: string;
  readonly [field: string]: unknown;
}

declare global {
  /** For support: what the storage of a phone was last seen to do. */
  var __quimbelDiag: StorageDiagnostic[] | undefined;
}

export function recordStorageDiagnostic(event: string, fields: Readonly<Record<string, unknown>>): void {
  globalThis.__quimbelDiag ??= [];
  const records = globalThis.__quimbelDiag;
  records.push({ ts: Date.now(), event, ...fields });
  if (records.length > MOST_RECORDS) records.shift();
}
