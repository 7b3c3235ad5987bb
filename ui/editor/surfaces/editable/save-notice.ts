import { messageOf } from "../../../../shared/error-message";
import { showToast } from "../../../kit/toast";
import { classifyAcquisitionError } from "../../../note-session/classify-error";
import type { NoteSessionLease } from "../../../note-session/lease";
import type { NotePersistenceView } from "../../../note-session/records";
import { SaveRetry } from "../../pane/save-retry";

export type SavedSource = Pick<
  NoteSessionLease,
  "subscribePersistence" | "flushPersistence" | "getPersistence" | "getCurrent" | "replaceBody"
>;

/** Makes the file of an open note anew that another program has deleted. */
export async function reSave(source: SavedSource): Promise<void> {
  source.replaceBody(source.getCurrent().body, { force: true, intent: "programmatic" });
  await source.flushPersistence();
}

/**
 * Says that what is typed into an open note can't be written, and tries it again until it can. The answer ends that:
 * a note that is closed with such text is told of by its session. Whoever shows by itself that the note was deleted
 * leaves that out here.
 */
export function tellUnsaved(source: SavedSource, showsDeletion = false): () => void {
  let dismiss = () => {};
  let isTold = false;
  const take = ({ error, lastSaveFailed }: NotePersistenceView) => {
    retry.stop();
    // While somebody types on, the last failure still holds.
    if (!error && lastSaveFailed) return;
    if (!error) {
      dismiss();
      isTold = false;
      return;
    }
    const isDeleted = classifyAcquisitionError(error) === "missing-note";
    if (isDeleted && showsDeletion) return;
    retry.start(error);
    if (isTold) return;
    isTold = true;
    dismiss = showToast({
      message: "What you typed isn't saved yet. It is kept here.",
      detail: { label: "Why?", text: messageOf(error) },
      action: {
        label: isDeleted ? "Re-save" : "Try again",
        onClick: () => {
          // Whoever tries again wants to hear how it went.
          isTold = false;
          (isDeleted ? reSave(source) : source.flushPersistence()).catch(() => {});
        },
      },
      duration: 0,
    });
  };
  const retry = new SaveRetry(source, take);
  const stop = source.subscribePersistence((view) => {
    if (!retry.isTrying) take(view);
  });
  return () => {
    stop();
    retry.stop();
    dismiss();
  };
}
