import type { ConflictEvidenceSide } from "./conflict-inspection";

/** One version of a file in conflict. */
export interface ReviewedVersion {
  readonly content: ConflictEvidenceSide;
  /** When it was written here, or sealed on the other device. Null where nobody knows. */
  readonly time: number | null;
}

/** A conflict as the person sees it who chooses. */
export type ConflictReview =
  | {
      readonly state: "active";
      readonly local: ReviewedVersion;
      readonly incoming: ReviewedVersion;
      /** Names the local version, which may be another one by the time of the choice. */
      readonly reviewToken?: string;
    }
  | { readonly state: "cleared" }
  /** Another conflict of the file took its place. */
  | { readonly state: "stale" };
