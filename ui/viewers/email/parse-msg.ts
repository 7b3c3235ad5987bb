/*
 * Turns an Outlook message into the `EmailMessage` that the other mail format gives too. The
 * compound file becomes one map of entries, and property readers look into it under different
 * prefixes: none for the message, a storage for a recipient or an attachment. The message has to
 * be read first, because its encoding is handed to the readers of its parts. Sender, recipients
 * and date come from the internet headers where these have them; subject and message id come from
 * the properties first.
 */
import { readCompoundFile } from "./compound-file";
import { decompressRtf } from "./compressed-rtf";
import { buildEmailMessage, type EmailMessage, EmailParseError, type RawAttachment } from "./message";
import { msgTextDecoder } from "./msg-encoding";
import {
  createPropertyReader,
  type MsgEntries,
  type PropertyReader,
  MSG_PROPERTY_TAGS as TAGS,
} from "./msg-properties";
import { parseHeaderBlock } from "./parse-eml";
import { extractHtmlFromRtf } from "./rtf-html";

const MAX_RECIPIENTS = 1000;
/**
 * Bytes that stand before the first value of fixed length: 32 in the stream of the message, 8 in
 * that of a recipient or attachment. A wrong length would shift every value after it.
 */
const MESSAGE_HEADER = 32;
const PART_HEADER = 8;

/** Reads a message as Outlook saves it. What is damaged within it is left out. */
export async function parseMsg(bytes: Uint8Array): Promise<EmailMessage> {
  const entries = readEntries(bytes);
  const message = createPropertyReader(entries, "", MESSAGE_HEADER);
  if (!message.hasValues) throw new EmailParseError("This file does not contain an Outlook message.");
  const part = (prefix: string) => createPropertyReader(entries, prefix, PART_HEADER, message.encoding);
  const headers = await parseHeaderBlock(message.string(TAGS.transportHeaders));
  const recipients = storages(entries, "recip").slice(0, MAX_RECIPIENTS).map(part).map(readRecipient);
  // Type 1 is "to" and 2 is "cc". Recipients of another type, such as 3, are left out.
  const ofType = (type: number) => recipients.filter((recipient) => recipient.type === type);
  return buildEmailMessage("msg", {
    subject: message.string(TAGS.subject) || headers.subject,
    from: headers.from ?? {
      name: message.string(TAGS.senderName),
      address: firstAddress(message, TAGS.senderSmtpAddress, TAGS.senderEmail),
    },
    to: headers.to?.length ? headers.to : ofType(1),
    cc: headers.cc?.length ? headers.cc : ofType(2),
    date: headers.date ?? message.fixed(TAGS.clientSubmitTime) ?? message.fixed(TAGS.deliveryTime),
    messageId: message.string(TAGS.internetMessageId) || headers.messageId,
    html: readMsgHtmlBody(message),
    text: message.string(TAGS.body),
    attachments: storages(entries, "attach").map(part).map(readAttachment),
  });
}

function readEntries(bytes: Uint8Array): MsgEntries {
  try {
    return readCompoundFile(bytes);
  } catch {
    throw new EmailParseError("This Outlook message file could not be read.");
  }
}

/** The storages of the recipients or attachments, in order. */
function storages(entries: MsgEntries, kind: "recip" | "attach"): string[] {
  // The match ends with the slash, so it serves as a prefix for a reader. A storage has several
  // streams, hence the set, and the fixed eight digits let sorting as text keep the order of the
  // numbers.
  const pattern = new RegExp(`^__${kind}_version1\\.0_#[0-9a-f]{8}/`, "i");
  return [...new Set([...entries.keys()].flatMap((path) => pattern.exec(path)?.[0] ?? []))].sort();
}

/** The first of the properties that holds an address of the internet. Others may name a person within a company. */
function firstAddress(properties: PropertyReader, ...ids: number[]): string {
  return ids.map((id) => properties.string(id)).find((text) => /^[^\s@]+@[^\s@]+$/.test(text)) ?? "";
}

/**
 * A recipient without a type counts as 1, so it isn't lost from the message.
 */
const readRecipient = (properties: PropertyReader) => ({
  type: properties.fixed(TAGS.recipientType) ?? 1,
  name: properties.string(TAGS.displayName),
  address: firstAddress(properties, TAGS.smtpAddress, TAGS.emailAddress),
});

/**
 * Tries HTML kept as bytes, then as a string, then HTML wrapped into compressed rich text. Null
 * means that only the plain text remains.
 */
function readMsgHtmlBody(message: PropertyReader): string | null {
  const bytes = message.binary(TAGS.html);
  if (bytes) return msgTextDecoder(message.fixed(TAGS.internetCodepage), "utf-8").decode(bytes);
  const text = message.string(TAGS.html);
  if (text) return text;
  const rtf = decompressRtf(message.binary(TAGS.rtfCompressed) ?? new Uint8Array());
  return rtf && extractHtmlFromRtf(rtf);
}

const EMBEDDED_MESSAGE = 5;
const OLE_OBJECT = 6;

function readAttachment(properties: PropertyReader): RawAttachment {
  const method = properties.fixed(TAGS.attachMethod);
  const contentId = properties.string(TAGS.attachContentId);
  // `properties.string` is passed on without its object, so it must not rely on `this`. A content
  // id alone makes an attachment inline, even if it isn't hidden.
  const described = {
    filename: [TAGS.attachLongFilename, TAGS.attachFilename, TAGS.displayName].map(properties.string).find(Boolean),
    mimeType: properties.string(TAGS.attachMimeTag),
    contentId,
    inline: properties.fixed(TAGS.attachmentHidden) === 1 || contentId !== "",
  };
  if (method === EMBEDDED_MESSAGE) return { ...described, unavailable: "embedded-message" };
  if (method === OLE_OBJECT) return { ...described, unavailable: "ole-object" };
  // The reason is set even when there is content; `skipReason` looks at it only when there is
  // none.
  return { ...described, content: properties.binary(TAGS.attachData), unavailable: "missing" };
}
