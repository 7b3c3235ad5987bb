import { fileNameOf } from "../../../shared/fs/paths";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createSettingsStatus } from "../../kit/settings/controls";
import type { StopBlocker } from "../../sync/share/stop-blockers";
import { buttons, hint, run } from "../view-parts";
import { confirmSharingChange } from "./ask";
import "./share.css";

/** How far a folder is on its way back from its share. */
export interface StopProgress {
  readonly isOffline: boolean;
  /** Files that keep the share open. */
  readonly blockers: readonly StopBlocker[];
}

export interface StoppingFolders {
  /** Tells now and after each change. Gives the way to end that. */
  followStopping(folder: string, listener: (progress: StopProgress) => void): () => void;
  /** Keeps both versions of each file that holds up the end. */
  finishStopping(folder: string): Promise<void>;
}

export const WAITING_FOR_SYNC = "Waiting for sync…";

export function describeStopping({ isOffline, blockers: { length } }: StopProgress): string {
  if (length > 0)
    return `Stopping is waiting on ${length === 1 ? "one file" : `${length} files`}. See Settings → Sharing.`;
  return isOffline ? WAITING_FOR_SYNC : "Nobody else has access now, so this folder is going back to your own sync.";
}

/** Says what a share that is ending waits for, and ends the wait if its owner wants that. */
export function showStopping(sharing: StoppingFolders, folder: string): { element: HTMLElement; stop(): void } {
  const element = buildElement("div", { class: "share-stopping" });
  let shown = "";
  const stop = sharing.followStopping(folder, (progress) => {
    const next = JSON.stringify(progress);
    // The same again would take the button away under the pointer.
    if (next === shown) return;
    shown = next;
    const { blockers } = progress;
    element.replaceChildren(
      ...(blockers.length === 0
        ? [hint(describeStopping(progress))]
        : renderStopBlockers(blockers, () => sharing.finishStopping(folder))),
    );
  });
  return { element, stop };
}

function reasonOf({ conflictId, isNameTaken }: StopBlocker): string {
  if (isNameTaken) return "a file of yours has this name. Rename yours, and the shared one comes";
  return conflictId === undefined ? "the shared version could not be read. The share stays open" : "two versions clash";
}

function renderStopBlockers(blockers: readonly StopBlocker[], finish: () => Promise<void>): readonly HTMLElement[] {
  const failure = createSettingsStatus();
  const button = createButton({
    label: "Finish now",
    small: true,
    onClick: async () => {
      const isSure = await confirmSharingChange({
        heading: "Finish stopping now?",
        message:
          "Your version of each file stays where it is. The share’s version is kept beside it as a separate “shared copy” file, so nothing is lost.",
        confirmText: "Finish now",
        danger: false,
      });
      if (isSure) await run(button, failure, finish);
    },
  });
  const rows = blockers.map((blocker) =>
    buildElement("li", { text: `${fileNameOf(blocker.path)} — ${reasonOf(blocker)}` }),
  );
  return [
    hint(
      blockers.length === 1
        ? "Waiting on one file. Resolve it, or finish now and keep both versions."
        : `Waiting on ${blockers.length} files. Resolve them, or finish now and keep both versions.`,
    ),
    buildElement("ul", { class: "sync-held-files" }, rows),
    buttons(button),
    failure,
  ];
}
