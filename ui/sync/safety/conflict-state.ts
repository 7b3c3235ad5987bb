/*
 * Decides what becomes of a file's conflict when something happens to it, and checks that a record
 * of one is well formed. An event goes in together with the current record, or null for none, and
 * a new state comes out. Nothing is stored here, so the caller has to act on the state it gets. An
 * incoming record has to pass the check before it is compared with the current one. The table of
 * resolutions supplies both the types and the values of the events that end a conflict by a
 * choice.
 */
import {
  exactly,
  holding,
  isSha256,
  isText,
  isWhole,
  listOf,
  oneOf,
  optional,
  orNull,
} from "../../../shared/account/checks";
import { sha256Hex } from "../../../shared/json/digest";
import { CONFLICT_ID_PATTERN } from "../../records/history/conflict-report";
import {
  type ConflictEvidenceRefs,
  EVIDENCE_PROBLEMS,
  EVIDENCE_SIDES,
  type EvidenceAvailability,
  type EvidenceSide,
  SYNC_CONFLICT_KINDS,
  type SyncConflictRecord,
} from "../../records/sync/conflict";
import { MAX_REVISION_ID_LENGTH } from "../../records/sync/constants";
import { isCompression } from "../../records/sync/file-payload";

/** Names a conflict after the two versions that it is between. Null stands for no file. */
export function conflictIdOf(localHash: string | null, incomingHash: string | null): string {
  // JSON keeps a missing file (null) apart from any text and fixes the order, so swapping the two
  // hashes gives another id. The 32 hex digits kept are 128 bits of the digest.
  return sha256Hex(JSON.stringify([localHash, incomingHash])).slice(0, 32);
}

export type ConflictEvent =
  | { readonly type: "record-terminal-conflict"; readonly observation: SyncConflictRecord }
  | { readonly type: "observe-local-mutation" | "adopt-exact-convergence" }
  | { readonly type: ResolveEvent; readonly conflictId: string };

/**
 * Derived from the table's keys: a new row there is at once a valid event, and its authority a
 * valid result.
 */
type ResolveEvent = keyof typeof RESOLUTIONS;

/** What leads out of a conflict, and whether the file then has to be sent. */
const RESOLUTIONS = {
  "resolve-keep-local": ["keep-local", "dirty"],
  "resolve-settings-policy": ["settings-policy", "dirty"],
  "resolve-structured-policy": ["structured-policy", "dirty"],
  "resolve-keep-incoming": ["keep-incoming", "clean"],
} as const;

export type ConflictTransition =
  | { readonly state: "none" }
  | {
      readonly state: "active";
      readonly outcome: "created" | "replayed" | "advanced" | "observed";
      readonly conflict: SyncConflictRecord;
    }
  | {
      readonly state: "cleared";
      readonly authority: "exact-convergence" | (typeof RESOLUTIONS)[ResolveEvent][0];
      readonly next: "clean" | "dirty";
      readonly previous: SyncConflictRecord;
    }
  /** The choice was about another conflict than the one that is open now. */
  | { readonly state: "stale"; readonly conflict: SyncConflictRecord };

/** What an event makes of a file's conflict. Throws a `TypeError` for a conflict that could not be stored. */
export function transitionConflictState(current: SyncConflictRecord | null, event: ConflictEvent): ConflictTransition {
  if (event.type === "record-terminal-conflict") {
    const { observation } = event;
    if (!isSyncConflictRecord(observation)) throw new TypeError("This is no record of a conflict.");
    // Without a current conflict this compares undefined with a checked, non-empty text, so it
    // can't match. On a repeat the current record stays, with its own id and creation time.
    // Another revision or another kind replaces it as a whole.
    const isRepeated = current?.remoteRevId === observation.remoteRevId && current.kind === observation.kind;
    if (isRepeated) return { state: "active", outcome: "replayed", conflict: current };
    return { state: "active", outcome: current ? "advanced" : "created", conflict: observation };
  }
  // From here on an event needs an open conflict. A choice that comes after it was cleared ends
  // here too, before its id is looked at.
  if (!current) return { state: "none" };
  switch (event.type) {
    case "observe-local-mutation":
      return { state: "active", outcome: "observed", conflict: current };
    case "adopt-exact-convergence":
      return { state: "cleared", authority: "exact-convergence", next: "clean", previous: current };
    default: {
      // The id ties a choice to the conflict it was made for. Without this, a late choice would
      // clear a newer conflict that nobody has decided on.
      if (event.conflictId !== current.conflictId) return { state: "stale", conflict: current };
      const [authority, next] = RESOLUTIONS[event.type];
      return { state: "cleared", authority, next, previous: current };
    }
  }
}

const isId = (value: unknown): value is string => isText(value) && CONFLICT_ID_PATTERN.test(value);
/**
 * The length counts UTF-16 units, not bytes. The same limit holds for the revision id and for the
 * created path.
 */
const isBoundText = (value: unknown) => isText(value) && value !== "" && value.length <= MAX_REVISION_ID_LENGTH;
const isUnavailable = exactly<Extract<EvidenceAvailability, { availability: "unavailable" }>>({
  availability: oneOf("unavailable"),
  reason: oneOf(...EVIDENCE_PROBLEMS),
});
const isKnown = exactly<{ availability: "available" | "absent" }>({ availability: oneOf("available", "absent") });
const isAvailability = (value: unknown) => isKnown(value) || isUnavailable(value);

/**
 * Fields are checked one by one, then the evidence as a whole: a side is "available" exactly when
 * it has a reference. With local "absent" and a localBytesRef the record fails, as it does with
 * "available" and none. Without a status, references are not compared with anything.
 */
export const isSyncConflictRecord = holding<SyncConflictRecord>(
  {
    conflictId: isId,
    kind: oneOf(...SYNC_CONFLICT_KINDS),
    reason: isText,
    remoteRevId: isBoundText,
    remote: orNull(
      exactly<NonNullable<SyncConflictRecord["remote"]>>({
        contentHash: isSha256,
        size: isWhole,
        compression: isCompression,
        createdAt: optional(isWhole),
      }),
    ),
    localHash: orNull(isSha256),
    baseHash: optional(isSha256),
    earlier: optional(listOf(isId)),
    createdPath: isBoundText,
    createdAt: isWhole,
    evidenceRefs: optional(
      exactly<ConflictEvidenceRefs>({
        ancestorBytesRef: optional(isSha256),
        localBytesRef: optional(isSha256),
        incomingBytesRef: optional(isSha256),
      }),
    ),
    evidenceStatus: optional(
      exactly<Record<EvidenceSide, unknown>>({
        ancestor: isAvailability,
        local: isAvailability,
        incoming: isAvailability,
      }),
    ),
  },
  ({ evidenceRefs = {}, evidenceStatus }) =>
    !evidenceStatus ||
    EVIDENCE_SIDES.every(
      (side) => (evidenceStatus[side].availability === "available") === (evidenceRefs[`${side}BytesRef`] !== undefined),
    ),
);
