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

/** `headerBytes` stand before the values of fixed length: 32 in the message itself, 8 below it. */
export function createPropertyReader(
  entries: MsgEntries,
  prefix: string,
  headerBytes: number,
  codepage?: number | Date | null,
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
  const own = codepage === undefined ? fixed.get(MSG_PROPERTY_TAGS.messageCodepage) : codepage;
  return {
    hasValues: values.size > 0,
    string(id) {
      const wide = value(id, STRING);
      const bytes = wide ?? value(id, STRING_8);
      const decoder = wide ? new TextDecoder("utf-16le") : msgTextDecoder(own, "windows-1252");
      return bytes ? decoder.decode(bytes).replace(/(?<!\0)\0+$/, "") : "";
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

const CODE_PAGES: Readonly<Record<number, string>> = {
  65001: "utf-8",
  20127: "us-ascii",
  28591: "iso-8859-1",
  28592: "iso-8859-2",
  28595: "iso-8859-5",
  28597: "iso-8859-7",
  28605: "iso-8859-15",
  874: "windows-874",
  932: "shift_jis",
  936: "gbk",
  949: "euc-kr",
  950: "big5",
  51932: "euc-jp",
  50220: "iso-2022-jp",
  20866: "koi8-r",
  21866: "koi8-u",
};

/** What reads texts of a code page; of `fallback` for one that is unknown or missing. */
export function msgTextDecoder(codepage: unknown, fallback: string): TextDecoder {
  const page = Number(codepage ?? 0);
  const label = page >= 1250 && page <= 1258 ? `windows-${page}` : (CODE_PAGES[page] ?? fallback);
  try {
    return new TextDecoder(label);
  } catch {
    return new TextDecoder(fallback);
  }
}
