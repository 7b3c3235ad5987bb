/*
 * Defines the outcome of a merge and gathers the reasons against it. Issues go in through add, and
 * result turns them into a frozen conflict even when there are none, so has must be asked first.
 */
import { compareText } from "../../../shared/json/values";
import type { InkSheet } from "../../records/ink/types";

export type InkMergeCode =
  | "invalid-input"
  | "sheet-identity"
  | "missing-base"
  | "immutable-id"
  | "page-conflict"
  | "record-conflict"
  | "link-stroke-removed"
  | "link-stroke-claimed"
  | "delete-dependency"
  | "ownership-race"
  | "frame-content-race"
  | "rekey-race"
  | "coordinate-frame-race"
  | "invalid-candidate";

/** Why two versions of a page can't become one. */
export interface InkMergeIssue {
  readonly code: InkMergeCode;
  readonly table?: string;
  readonly id?: string;
  readonly detail?: string;
}

export type InkMergeResult =
  | { readonly status: "clean"; readonly sheet: InkSheet }
  | {
      readonly status: "conflict";
      readonly reasons: readonly InkMergeIssue[];
      /** Whether there were more. */
      readonly truncated: boolean;
    };

const MAX_REASONS = 64;

/** Gathers the issues of one merge. Of very many it keeps those that come first in order. */
export class InkConflictCollector {
  private readonly issues = new Map<string, InkMergeIssue>();
  private truncated = false;

  get has(): boolean {
    return this.issues.size > 0;
  }

  add(issue: InkMergeIssue): void {
    const { code, table = "", id = "", detail = "" } = issue;
    // All four fields make the key, so an issue that is found twice is kept once.
    this.issues.set([code, table, id, detail].join("\0"), issue);
    if (this.issues.size <= MAX_REASONS) return;
    // The 65th distinct issue pushes out the one with the greatest key, which may be the one just
    // added. The 64 smallest stay, in whatever order they were found.
    this.issues.delete([...this.issues.keys()].sort(compareText).at(-1)!);
    this.truncated = true;
  }

  result(): InkMergeResult {
    const reasons = [...this.issues].sort(([a], [b]) => compareText(a, b)).map(([, issue]) => Object.freeze(issue));
    return Object.freeze({ status: "conflict", reasons: Object.freeze(reasons), truncated: this.truncated });
  }
}
