/** A folder with files of its own, and the vault with which it is about to sync. */
export interface SidesToJoin {
  readonly vaultName: string;
  /** How many files each has. Null where the server can't tell. */
  readonly here: number;
  readonly there: number | null;
  /** How many of them have the same names. */
  readonly sameNames: number;
}

export type HowToJoin = "together" | "new-vault" | "not-now";

/** Asks before the first file moves. */
export type AskHowToJoin = (sides: SidesToJoin) => Promise<HowToJoin>;
