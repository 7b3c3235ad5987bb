import type { NoteBodySnapshot, NoteSessionAuthority } from "../../shell/note-session/records";

/** The text of a note as it was at the last start, to be shown until its session is there. */
export function createStartupSnapshotSession(body: string) {
  const current: Pick<NoteBodySnapshot, "body" | "revision"> = Object.freeze({ body, revision: 0 });
  const authority: NoteSessionAuthority = Object.freeze({ status: "read-only", readOnly: true, reason: null });
  const subscribe = (_listener: (value: never) => void) => () => {};
  return {
    getCurrent: () => current,
    getAuthority: () => authority,
    subscribe,
    subscribeAuthority: subscribe,
    transact(): never {
      throw new Error("The startup note snapshot is read-only.");
    },
  };
}
