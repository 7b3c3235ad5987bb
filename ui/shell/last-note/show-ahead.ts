import type { IVaultFs } from "../../../shared/fs/types";
import { ACTIVE_VAULT_KEY, readDeviceKey } from "../../vault/startup/device-keys";
import { startupProgress } from "../startup/startup-progress";
import { loadWorkspaceLayout } from "../workspace-renderer/layout-store";
import { leafOfLastNote, readLastNote } from "./last-note";
import type { LastNotePicture } from "./last-note-picture";

/** A longer text would hold up the start that it is to shorten. */
const MAX_BYTES = 200_000;

let picture: LastNotePicture | null = null;

/** Resolves once what was typed during the start is in the note's own editor, and can be saved. */
export async function typedAheadIsHandedOver(): Promise<void> {
  await picture?.whenHandedOver();
}

/** The end of the start waits for this, so that the note and everything around it change at once. */
export async function lastNoteIsReplaceable(): Promise<void> {
  await picture?.whenReplaceable();
}

/**
 * Shows the note that the workspace is about to open, while the vault's index is still being read. Whatever speaks
 * against it, the start goes on without.
 */
export async function showLastNoteAhead(fs: Pick<IVaultFs, "readBounded">): Promise<void> {
  const isStarting = () => startupProgress.snapshot().status === "loading";
  const ports = { store: localStorage, vaultKey: () => readDeviceKey(localStorage, ACTIVE_VAULT_KEY) ?? "" };
  const note = readLastNote(ports);
  if (!note || !isStarting()) return;
  const leafId = leafOfLastNote(note, loadWorkspaceLayout(ports));
  if (leafId === null) return;
  try {
    const [{ readableSource, LastNotePicture }, bytes] = await Promise.all([
      import("./last-note-picture"),
      fs.readBounded(note.path, MAX_BYTES),
    ]);
    const source = readableSource(note, bytes);
    if (source === null || !isStarting()) return;
    picture = new LastNotePicture(note, source, {
      startup: startupProgress,
      findPage: () => document.querySelector(`.ws-leaf[data-leaf-id="${CSS.escape(leafId)}"]:not([hidden])`),
    });
  } catch (error) {
    console.warn("[shell] The last note could not be shown ahead:", error);
  }
}
