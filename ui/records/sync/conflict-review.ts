import type { ConflictEvidenceSide } from "./conflict-inspection";
import type { MemberPath } from "./merge-outcome";

/** One version of a file in conflict. */
export interface ReviewedVersion {
  readonly content: ConflictEvidenceSide;
  /** When it was written here, or sealed on the other device. Null where nobody knows. */
  readonly time: number | null;
}

/** A value that was changed here and elsewhere at the same time. */
export interface ReviewedValue {
  readonly member: MemberPath;
  /** By which people know what it belongs to, such as the name of a type. */
  readonly within: readonly string[];
  readonly local: unknown;
  /** The file has it now. */
  readonly incoming: unknown;
}

/** A conflict as the person sees it who chooses. */
export type ConflictReview =
  | {
      readonly state: "active";
      readonly local: ReviewedVersion;
      readonly incoming: ReviewedVersion;
      /** What both had before, if this device still has it. */
      readonly accepted: ReviewedVersion | null;
      /** Names the local version, which may be another one by the time of the choice. */
      readonly reviewToken?: string;
    }
  /** Only of these values there are two. */
  | { readonly state: "values"; readonly values: readonly ReviewedValue[] }
  | { readonly state: "cleared" }
  /** Another conflict of the file took its place. */
  | { readonly state: "stale" };
