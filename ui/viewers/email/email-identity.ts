import type { EmailMessage } from "./message";

// Every device has to come to the same id for the same message: nothing here may ever change.

const NAMESPACE = "02f8e539-17a7-4c11-8c27-5c412ede4122";

/** The id of the note that a message becomes. It is what stops a second conversion, here and elsewhere. */
export async function emailNoteId(message: EmailMessage): Promise<string> {
  const namespace = Uint8Array.from(NAMESPACE.replaceAll("-", "").match(/../g) ?? [], (pair) =>
    Number.parseInt(pair, 16),
  );
  const name = new TextEncoder().encode(await emailIdentityName(message));
  const input = new Uint8Array(namespace.length + name.length);
  input.set(namespace);
  input.set(name, namespace.length);
  const id = new Uint8Array(await crypto.subtle.digest("SHA-1", input)).slice(0, 16);
  id[6] = ((id[6] as number) & 0x0f) | 0x50;
  id[8] = ((id[8] as number) & 0x3f) | 0x80;
  return groupedHex(id);
}

/** Exported for its tests: the text that an id is made of. */
export async function emailIdentityName(message: EmailMessage): Promise<string> {
  if (message.messageId) return `quimbel-email:v1:${JSON.stringify([message.messageId.normalize("NFC")])}`;
  const body = new TextEncoder().encode(message.text ?? message.html ?? "");
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", body)).slice(0, 16);
  const parts = [message.from?.address ?? "", message.date ?? "", message.subject, groupedHex(digest)];
  return `quimbel-email:v1:fallback:${JSON.stringify(parts)}`;
}

/** 16 bytes as an id is written. */
function groupedHex(bytes: Uint8Array): string {
  const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
