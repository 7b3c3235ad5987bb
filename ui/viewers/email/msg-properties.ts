import { textEncodingOf } from "./msg-encoding";

/** The properties of Outlook's messages that are read, by the numbers under which they are stored. */
export const MSG_PROPERTY_TAGS = {
  subject: 0x0037,
  clientSubmitTime: 0x0039,
  transportHeaders: 0x007d,
  senderName: 0x0c1a,
  senderEmail: 0x0c1f,
  recipientType: 0x0c15,
  deliveryTime: 0x0e06,
  body: 0x1000,
  rtfCompressed: 0x1009,
  html: 0x1013,
  internetMessageId: 0x1035,
  displayName: 0x3001,
  emailAddress: 0x3003,
  attachData: 0x3701,
  attachFilename: 0x3704,
  attachMethod: 0x3705,
  attachLongFilename: 0x3707,
  attachMimeTag: 0x370e,
  attachContentId: 0x3712,
  smtpAddress: 0x39fe,
  messageLocale: 0x3ff1,
  internetCodepage: 0x3fde,
  messageCodepage: 0x3ffd,
  senderSmtpAddress: 0x5d01,
  attachmentHidden: 0x7ffe,
} as const;

/** The entries of the file by their paths below its root; null for a storage, whose path ends in a slash. */
export type MsgEntries = ReadonlyMap<string, Uint8Array | null>;

/** Reads the properties of a message, a recipient or an attachment. Texts are "" where there are none. */
export interface PropertyReader {
  /** Whether a value of variable length is stored at all. */
  readonly hasValues: boolean;
  /** Of the texts that aren't Unicode. */
  readonly encoding: string;
  string(id: number): string;
  binary(id: number): Uint8Array | null;
  fixed(id: number): number | Date | null;
}

const INTEGER = 0x0003;
const BOOLEAN = 0x000b;
const TIME = 0x0040;
const STRING_8 = "001E";
const STRING = "001F";
const BINARY = "0102";

/**
 * `headerBytes` stand before the values of fixed length: 32 in the message itself, 8 below it. What is below it has its
 * encoding.
 */
export function createPropertyReader(
  entries: MsgEntries,
  prefix: string,
  headerBytes: number,
  given?: string,
): PropertyReader {
  const values = new Map<string, Uint8Array>();
  let fixed = new Map<number, number | Date>();
  for (const [path, bytes] of entries) {
    if (!bytes || !path.startsWith(prefix)) continue;
    const name = path.slice(prefix.length);
    if (name === "__properties_version1.0") fixed = readFixedProperties(bytes, headerBytes);
    const tag = /^__substg1\.0_([0-9a-f]{8})$/i.exec(name)?.[1];
    if (tag) values.set(tag.toUpperCase(), bytes);
  }
  const value = (id: number, type: string) => values.get(id.toString(16).toUpperCase().padStart(4, "0") + type) ?? null;
  const { messageCodepage, internetCodepage, messageLocale } = MSG_PROPERTY_TAGS;
  const origin = {
    codepage: fixed.get(messageCodepage),
    htmlCodepage: fixed.get(internetCodepage),
    locale: fixed.get(messageLocale),
  };
  const encoding = given ?? textEncodingOf(origin, entries);
  return {
    hasValues: values.size > 0,
    encoding,
    string(id) {
      const wide = value(id, STRING);
      const bytes = wide ?? value(id, STRING_8);
      return bytes ? new TextDecoder(wide ? "utf-16le" : encoding).decode(bytes).replace(/(?<!\0)\0+$/, "") : "";
    },
    binary: (id) => value(id, BINARY),
    fixed: (id) => fixed.get(id) ?? null,
  };
}

const ENTRY_BYTES = 16;
/** From 1601 to 1970. */
const FILETIME_OFFSET_MS = 11_644_473_600_000;

function readFixedProperties(bytes: Uint8Array, headerBytes: number): Map<number, number | Date> {
  const values = new Map<number, number | Date>();
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  for (let at = headerBytes; at + ENTRY_BYTES <= bytes.length; at += ENTRY_BYTES) {
    const type = view.getUint16(at, true);
    const id = view.getUint16(at + 2, true);
    if (type === INTEGER || type === BOOLEAN) values.set(id, view.getInt32(at + 8, true));
    if (type === TIME) {
      const time = Number(view.getBigUint64(at + 8, true)) / 10_000 - FILETIME_OFFSET_MS;
      if (time > 0) values.set(id, new Date(time));
    }
  }
  return values;
}
