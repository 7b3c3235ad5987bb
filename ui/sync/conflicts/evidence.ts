import type {
  ConflictEvidenceRefs,
  ConflictEvidenceStatus,
  EVIDENCE_SIDES,
  EvidenceAvailability,
  EvidenceSide,
} from "../../records/sync/conflict";
import type { ConflictEvidenceSide } from "../../records/sync/conflict-inspection";
import { MAX_EVIDENCE_BYTES, MAX_EVIDENCE_BYTES_TOGETHER, MAX_REPORTED_BYTES } from "../../records/sync/constants";
import type { RevisionStore } from "../../records/sync/revision-store";

export type ConflictVersions = Readonly<Record<EvidenceSide, ConflictEvidenceSide>>;

/** The versions that a report has room for: longer ones would keep it from reaching the other devices. */
export function evidenceForReport(versions: ConflictVersions): ConflictVersions {
  const shown = { ...versions };
  let room = MAX_REPORTED_BYTES;
  // The others have the incoming version already.
  for (const side of ["local", "incoming", "ancestor"] as const) {
    const version = versions[side];
    if (version.availability !== "available") continue;
    const { length } = version.bytes;
    if (length <= room) room -= length;
    else shown[side] = { availability: "unavailable", reason: "item-limit-exceeded", byteLength: length };
  }
  return shown;
}

export interface KeptEvidence {
  readonly evidenceRefs: ConflictEvidenceRefs;
  readonly evidenceStatus: ConflictEvidenceStatus;
}

/** Keeps the versions that a conflict is about, as far as there is room. What isn't kept is named, never a failure. */
export async function keepEvidence(
  revisions: RevisionStore,
  file: string,
  revId: string,
  versions: ConflictVersions,
): Promise<KeptEvidence & { readonly kept: ConflictVersions }> {
  const evidenceRefs: Partial<Record<`${EvidenceSide}BytesRef`, string>> = {};
  const status = {} as Record<EvidenceSide, EvidenceAvailability>;
  const kept = { ...versions };
  let total = 0;
  // The incoming version is the one that nobody else here has.
  for (const side of ["incoming", "local", "ancestor"] satisfies (typeof EVIDENCE_SIDES)[number][]) {
    const version = versions[side];
    if (version.availability !== "available") {
      status[side] =
        version.availability === "absent"
          ? { availability: "absent" }
          : { availability: "unavailable", reason: "source-unavailable" };
      continue;
    }
    const { length } = version.bytes;
    const reason =
      length > MAX_EVIDENCE_BYTES
        ? "item-limit-exceeded"
        : total + length > MAX_EVIDENCE_BYTES_TOGETHER
          ? "aggregate-limit-exceeded"
          : null;
    if (reason) {
      status[side] = { availability: "unavailable", reason };
      kept[side] = { availability: "unavailable", reason, byteLength: length };
      continue;
    }
    total += length;
    evidenceRefs[`${side}BytesRef`] = await revisions.putBaseBytes(file, `${revId} ${side}`, version.bytes);
    status[side] = { availability: "available" };
  }
  return { evidenceRefs, evidenceStatus: status, kept };
}
