import PostalMime, { type Email } from "postal-mime";
import { buildEmailMessage, type EmailMessage, EmailParseError } from "./message";

/** Headers are text, whatever comes after them. */
const HEAD_BYTES = 1024;

/** Reads a message in the format in which mail travels. */
export async function parseEml(bytes: Uint8Array): Promise<EmailMessage> {
  // A picture or an archive under the name of a message would be read as a text without headers.
  const isText = !bytes.subarray(0, HEAD_BYTES).includes(0);
  const email = isText ? await parse(bytes) : null;
  if (!email || (email.headers.length === 0 && !email.text && !email.html))
    throw new EmailParseError("This file does not contain an email message.");
  const { subject, from, to, cc, date, messageId, html, text } = email;
  const attachments = email.attachments.map(({ disposition, related, ...attachment }) => ({
    ...attachment,
    inline: disposition === "inline" || related === true,
  }));
  return buildEmailMessage("eml", { subject, from, to, cc, date, messageId, html, text, attachments });
}

async function parse(bytes: Uint8Array): Promise<Email | null> {
  try {
    return await PostalMime.parse(bytes, { attachmentEncoding: "arraybuffer" });
  } catch {
    throw new EmailParseError("This email file could not be read.");
  }
}

/** What the headers of a message say, without its body. */
export async function parseHeaderBlock(headers: string): Promise<Partial<Email>> {
  if (headers.trim() === "") return {};
  // Some programs put a line of their own above the headers.
  const block = headers.replace(/^Microsoft Mail Internet Headers.*\r?\n/i, "").trim();
  return parse(new TextEncoder().encode(`${block}\r\n\r\n`)).then(
    (email) => email ?? {},
    () => ({}),
  );
}
