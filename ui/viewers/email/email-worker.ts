import { answerTasks } from "../../import/worker-task";
import { type EmailMessage, parseEmailFile } from "./message";
import { type EmailNotePlan, planEmailNote } from "./note-plan";
import { type ShownBody, shownBody } from "./shown-body";

export interface EmailRequest {
  readonly kind: "show" | "plan";
  readonly path: string;
  readonly bytes: Uint8Array;
}

/** A message with the part of its body that is shown. */
export interface ShownEmail {
  readonly message: EmailMessage;
  readonly body: ShownBody;
}

answerTasks<EmailRequest, ShownEmail | EmailNotePlan>(async ({ kind, path, bytes }, { handOver }) => {
  const message = await parseEmailFile(path, bytes);
  handOver(...message.attachments.map(({ content }) => content));
  if (kind === "plan") return planEmailNote(message);
  return { message: { ...message, html: null, text: null }, body: shownBody(message) };
});
