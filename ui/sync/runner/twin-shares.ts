import type { OwnerPeople } from "../share/owner-people";
import { isStopping, type OwnerShareDocument, type OwnerShares, offeredNames, sharesOf } from "../share/owner-shares";

/** For so long, another device may still be inviting people to the share that it has just made. */
export const TWINS_MS = 5000;

export interface TwinSharesOptions {
  readonly people: Pick<OwnerPeople, "inviteAllTo">;
  readonly shares: Pick<OwnerShares, "stop">;
  now(): number;
  /** Told of people who have to accept a folder once more, since the share has ended in which they had it. */
  onInvitedAnew(folder: string, people: readonly string[]): void;
}

/**
 * Two devices of an owner may share one folder at the same moment, each with other people. Only the first of these shares
 * carries it. So everybody is invited to that one, and the others end.
 */
export class TwinShares {
  private document: OwnerShareDocument = { spaces: {}, trustedKeys: {} };
  private readonly since = new Map<string, number>();

  constructor(private readonly options: TwinSharesOptions) {}

  replace(document: OwnerShareDocument): void {
    this.document = document;
  }

  /** The share that has the folder of another one, and goes on with it. */
  successorOf(shareSpaceId: string): string | null {
    const { spaces } = this.document;
    const [root] = Object.values(spaces[shareSpaceId]?.roots ?? {});
    const [first] = root ? sharesOf(this.document, root.sourcePath) : [];
    return first === undefined || first === shareSpaceId || isStopping(spaces[first]!) ? null : first;
  }

  /** Leaves one share to each folder. False if that has to wait. */
  async join(): Promise<boolean> {
    const { people, shares, now, onInvitedAnew } = this.options;
    let areJoined = true;
    for (const [id, entry] of Object.entries(this.document.spaces)) {
      const successor = isStopping(entry) ? null : this.successorOf(id);
      if (successor === null) continue;
      const since = this.since.get(id) ?? now();
      this.since.set(id, since);
      if (now() - since >= TWINS_MS) {
        const invitedAnew = await people.inviteAllTo(successor, id);
        await shares.stop(id);
        if (invitedAnew.length > 0) onInvitedAnew(offeredNames(entry), invitedAnew);
      } else areJoined = false;
    }
    return areJoined;
  }
}
