/**
 * Names the reasons for which the property history refuses something and pairs each code with a
 * hint at what can be done. The small throwing functions choose the code, and the table at the end
 * supplies the hint when a caller passes none. A new code needs an entry in that table, or the
 * types no longer check.
 */
export type PropertyAuditErrorCode =
  | "property-audit-invalid"
  | "property-audit-forbidden-metadata"
  | "property-audit-value-limit"
  | "property-audit-allocation-limit"
  | "property-audit-record-limit"
  | "property-audit-future"
  | "property-audit-stale"
  | "property-audit-journal-invalid"
  | "property-audit-recovery-ambiguous"
  | "property-audit-personal-only";

/** What can be done about it. */
export type PropertyAuditHint =
  | "repair-or-remove-ledger"
  | "remove-forbidden-metadata"
  | "reduce-complete-property-value"
  | "free-audit-capacity"
  | "reduce-audit-history"
  | "upgrade-quimbel"
  | "reload-and-retry"
  | "repair-or-remove-journal"
  | "inspect-note-and-audit"
  | "open-personal-vault";

/** The property history refused something. */
export class PropertyAuditError extends Error {
  override readonly name = "PropertyAuditError";
  constructor(
    readonly code: PropertyAuditErrorCode,
    message: string,
    readonly hint: PropertyAuditHint = HINTS[code],
    /** The bound that was passed, such as "note.maxSerializedBytes". */
    readonly limit?: string,
  ) {
    super(message);
  }
}

/**
 * Returning never tells the compiler that nothing after a call runs. The undefined in the third
 * place makes the constructor take its default hint, while the limit still reaches the fourth.
 */
export function invalid(message: string, limit?: string): never {
  throw new PropertyAuditError("property-audit-invalid", message, undefined, limit);
}

export function forbidden(message: string): never {
  throw new PropertyAuditError("property-audit-forbidden-metadata", message);
}

/** A record holds too much: too many events by default, or too much of what only room helps against. */
export function overRecordLimit(message: string, limit: string, hint?: PropertyAuditHint): never {
  throw new PropertyAuditError("property-audit-record-limit", message, hint, limit);
}

/**
 * The constructor's default parameter reads this table when an error is made, not when the class
 * is defined, so it may stand below the class.
 */
const HINTS: Record<PropertyAuditErrorCode, PropertyAuditHint> = {
  "property-audit-invalid": "repair-or-remove-ledger",
  "property-audit-forbidden-metadata": "remove-forbidden-metadata",
  "property-audit-value-limit": "reduce-complete-property-value",
  "property-audit-allocation-limit": "reduce-complete-property-value",
  "property-audit-record-limit": "reduce-audit-history",
  "property-audit-future": "upgrade-quimbel",
  "property-audit-stale": "reload-and-retry",
  "property-audit-journal-invalid": "repair-or-remove-journal",
  "property-audit-recovery-ambiguous": "inspect-note-and-audit",
  "property-audit-personal-only": "open-personal-vault",
};
