import { isSha256 } from "./checks";

/*
 * A revision's id begins with its clock, so that one which the server lost still tells how new it is. What follows is
 * random: a server that was set back never gives the same id twice.
 */

/** Characters of the random part. */
export const REVISION_ID_RANDOM_LENGTH = 16;

export function revisionId(clock: number, random: string): string {
  return `${clock}-${random}`;
}

/** The clock of a revision that the server gave; null for anything else. */
export function clockOfRevision(revId: string): number | null {
  const [, digits] = /^(\d{1,16})-[A-Za-z0-9_-]{16}$/.exec(revId) ?? [];
  const clock = Number(digits);
  return digits !== undefined && Number.isSafeInteger(clock) ? clock : null;
}

/** By at least so much the clocks of a server go on whose records were set back: others may have been lost, too. */
export const SET_BACK_LIFT = 1_000_000;

/** Whether that may have happened between two revisions. */
export function mayBeSetBack(before: string, after: string): boolean {
  return (clockOfRevision(after) ?? 0) - (clockOfRevision(before) ?? 0) >= SET_BACK_LIFT;
}

/** How revisions of a vault refer to sealed bytes with this SHA-256. */
export function vaultBlobRef(vaultId: string, hash: string): string {
  return `vaults/${vaultId}/${hash}`;
}

/** The SHA-256 of the sealed bytes that a reference stands for; null for a reference that isn't this vault's. */
export function hashOfVaultBlob(vaultId: string, blobRef: string): string | null {
  return hashIn(blobRef, vaultBlobRef(vaultId, ""));
}

/** The same for shared folders. */
export function shareBlobRef(shareSpaceId: string, hash: string): string {
  return `shares/${shareSpaceId}/${hash}`;
}

export function hashOfShareBlob(shareSpaceId: string, blobRef: string): string | null {
  return hashIn(blobRef, shareBlobRef(shareSpaceId, ""));
}

function hashIn(blobRef: string, folder: string): string | null {
  const hash = blobRef.slice(folder.length);
  return blobRef.startsWith(folder) && isSha256(hash) ? hash : null;
}
