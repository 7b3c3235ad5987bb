import type { InkCommand } from "../contracts/command";

/** What a gesture or command comes to: edits of the sheet, none if there is nothing to do, or why it can't be done. */
export type InkEditPlan =
  | { readonly status: "planned"; readonly actions: readonly InkCommand[] }
  /** The sentence is for the person. */
  | { readonly status: "rejected"; readonly reason: string };

/** Gives an identity that nothing has yet, and another at each call. */
export interface InkPlanIds {
  readonly allocate: () => string;
}

export function planned(actions: readonly InkCommand[]): InkEditPlan {
  return Object.freeze({ status: "planned", actions: Object.freeze([...actions]) });
}

export function rejected(reason: string): InkEditPlan {
  return Object.freeze({ status: "rejected", reason });
}
