/*
 * Merges the progress of several folders into one `EngineProgress` for the vault around them.
 * Counts are added up and lists are joined in the order of the parts, with every path first turned
 * into one of the vault by its own part's `outside`. Optional fields are worked out beforehand and
 * appear in the result only when they hold something.
 */
import type { EngineProgress } from "../engine/progress";

type PartOfVault = EngineProgress & {
  /** The path in the vault of a file that has this one in its folder. */ outside(path: string): string;
};

/** How far several folders of a vault are, as one. */
export function joinProgress(parts: readonly PartOfVault[]): EngineProgress {
  const sum = (count: (part: PartOfVault) => number) => parts.reduce((total, part) => total + count(part), 0);
  // Spreads each entry into a new object and replaces only its path, so the lists of the parts
  // stay as they are.
  const files = <T extends { readonly path: string }>(list: (part: PartOfVault) => readonly T[]): T[] =>
    parts.flatMap((part) => list(part).map((file) => ({ ...file, path: part.outside(file.path) })));
  const paths = (list: (part: PartOfVault) => readonly string[]) =>
    parts.flatMap((part) => list(part).map((path) => part.outside(path)));
  // A part without this field counts as 0: 2, missing and 3 give 5. If the sum is 0, the result
  // has no such field at all.
  const awaitingNotes = sum((part) => part.awaitingNotes ?? 0);
  const changedHere = paths((part) => part.changedHere ?? []);
  const stuckUploads = paths((part) => part.stuckUploads ?? []);
  const waitingForRoom = sum((part) => part.waitingForRoom ?? 0);
  const heldBack = paths((part) => part.heldBack ?? []);
  const atRest = sum((part) => part.atRest ?? 0);
  const undecidedDeletions = sum((part) => part.undecidedDeletions ?? 0);
  const undecidedLeftovers = sum((part) => part.undecidedLeftovers ?? 0);
  // These can't be added up, so the first part that has one speaks for all. With the failure below
  // it is the same, and the two may come from different parts.
  const startup = parts.find((part) => part.startup !== undefined)?.startup;
  const startFailure = parts.find((part) => part.startFailure !== undefined)?.startFailure;
  // The plain fields are there even when 0 or empty. Spreading `false` adds nothing, which is how
  // the optional ones stay out.
  return {
    pendingLocal: sum(({ pendingLocal }) => pendingLocal),
    unseen: sum(({ unseen }) => unseen),
    unread: sum(({ unread }) => unread),
    pendingRemote: sum(({ pendingRemote }) => pendingRemote),
    conflicts: parts.flatMap(({ conflicts, outside }) =>
      conflicts.map((conflict) => ({
        ...conflict,
        path: outside(conflict.path),
        ...(conflict.createdPath !== undefined && { createdPath: outside(conflict.createdPath) }),
      })),
    ),
    quarantinedRevisions: files(({ quarantinedRevisions }) => quarantinedRevisions),
    unrepresentablePaths: paths(({ unrepresentablePaths }) => unrepresentablePaths),
    takenNames: paths(({ takenNames }) => takenNames),
    nonPortablePaths: paths(({ nonPortablePaths }) => nonPortablePaths),
    unreadablePaths: paths(({ unreadablePaths }) => unreadablePaths),
    withheldFiles: files(({ withheldFiles }) => withheldFiles),
    blockedUploads: files(({ blockedUploads }) => blockedUploads),
    ...(awaitingNotes > 0 && { awaitingNotes }),
    ...(changedHere.length > 0 && { changedHere }),
    ...(stuckUploads.length > 0 && { stuckUploads }),
    ...(waitingForRoom > 0 && { waitingForRoom }),
    ...(heldBack.length > 0 && { heldBack }),
    ...(atRest > 0 && { atRest }),
    ...(undecidedDeletions > 0 && { undecidedDeletions }),
    ...(undecidedLeftovers > 0 && { undecidedLeftovers }),
    ...(parts.some(({ isOutOfRoom }) => isOutOfRoom) && { isOutOfRoom: true as const }),
    ...(startFailure !== undefined && { startFailure }),
    ...(startup !== undefined && { startup }),
  };
}
