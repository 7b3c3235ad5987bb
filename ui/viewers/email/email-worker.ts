/*
 * Runs in the worker: parses an email file and answers with either what the viewer shows or the
 * plan for a note, handing over the attachments' contents along with the result.
 */
import { answerTasks } from "../../import/worker-task";
import { parseEmailFile } from "./message";
import { type EmailNotePlan, planEmailNote } from "./note-plan";
import { type ShownEmail, shownEmail } from "./shown-body";

export interface EmailRequest {
  readonly kind: "show" | "plan";
  readonly path: string;
  readonly bytes: Uint8Array;
}

answerTasks<EmailRequest, ShownEmail | EmailNotePlan>(async ({ kind, path, bytes }, { handOver }) => {
  const message = await parseEmailFile(path, bytes);
  if (kind === "plan") {
    handOver(...message.attachments.map(({ content }) => content));
    return planEmailNote(message);
  }
  const shown = shownEmail(message);
  // Taken from the shown message, as that is the one being returned.
  handOver(...shown.message.attachments.map(({ content }) => content));
  return shown;
});
