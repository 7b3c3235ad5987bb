import PostalMime, { type Email } from "postal-mime";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { joinEncodedWords, readAsUtf8 } from "./encoded-words";
import { buildEmailMessage, type EmailMessage, EmailParseError } from "./message";

/** Headers are text, whatever comes after them. */
const HEAD_BYTES = 1024;

/** Reads a message in the format in which mail travels. */
export async function parseEml(bytes: Uint8Array): Promise<EmailMessage> {
  // A picture or an archive under the name of a message would be read as a text without headers.
  const isText = !bytes.subarray(0, HEAD_BYTES).includes(0);
  const head = new TextDecoder("latin1").decode(bytes.subarray(0, FIRST_PART_BYTES));
  const email = isText ? await parse(withPlainHeaders(bytes)) : null;
  if (!email || (email.headers.length === 0 && !email.text && !email.html))
    throw new EmailParseError("This file does not contain an email message.");
  const { subject, from, to, cc, date, messageId } = email;
  const [html, text] = [email.html, email.text].map((body) =>
    body && SAYS_ASCII.test(head) ? readAsUtf8(body) : body,
  );
  const attachments = email.attachments.map(({ disposition, related, ...attachment }) => ({
    ...attachment,
    inline: disposition === "inline" || related === true,
  }));
  return buildEmailMessage("eml", { subject, from, to, cc, date, messageId, html, text, attachments });
}

const SAYS_ASCII = /charset="?(?:us-)?ascii/i;

/** Where the encoding of a mail stands that has several parts. */
const FIRST_PART_BYTES = 16 * 1024;

function withPlainHeaders(bytes: Uint8Array): Uint8Array {
  const start = new TextDecoder("latin1").decode(bytes.subarray(0, FIRST_PART_BYTES));
  const end = /\r?\n\r?\n/.exec(start)?.index ?? 0;
  const written = readHeaders(bytes.subarray(0, end), start);
  const joined = written === null ? null : joinEncodedWords(written);
  if (joined === null || joined === start.slice(0, end)) return bytes;
  const headers = new TextEncoder().encode(joined);
  const plain = new Uint8Array(headers.length + bytes.length - end);
  plain.set(headers);
  plain.set(bytes.subarray(end), headers.length);
  return plain;
}

/** Old mail programs wrote the letters of a subject as they are, in the encoding of the text below. */
function readHeaders(head: Uint8Array, start: string): string | null {
  const encoding = /^content-type:[^\0]*?charset="?([\w-]+)/im.exec(start)?.[1];
  try {
    return decodeUtf8(head) ?? new TextDecoder(encoding, { fatal: true }).decode(head);
  } catch {
    return null;
  }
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
  return parse(new TextEncoder().encode(`${joinEncodedWords(block)}\r\n\r\n`)).then(
    (email) => email ?? {},
    () => ({}),
  );
}
