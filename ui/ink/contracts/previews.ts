import type { InkSheet } from "../../records/ink/types";

export type InkPreviewState =
  | { readonly status: "ready"; readonly sheet: InkSheet; readonly revision: string }
  /** "capacity": there is no memory left to show it. Other statuses come from reading the note. */
  | { readonly status: string & {}; readonly reason?: string | null; readonly sheet?: undefined };

/** A sheet that is only looked at. Whoever holds the handle keeps it in memory. */
export interface InkPreviewHandle {
  state(): InkPreviewState;
  /** Calls the listener at once, and on every change. */
  subscribe(listener: (state: InkPreviewState) => void): () => void;
  release(): void;
}
