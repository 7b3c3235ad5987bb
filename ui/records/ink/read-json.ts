import { atOnce } from "../../../shared/slices";
import { INK_LIMITS, RESERVED_INK_KEYS } from "./constants";
import { InkFormatError } from "./errors";

/** Objects that inherit nothing. Unlike those of `Object.create(null)` they are as fast as any other. */
const BareRecord = function BareRecord() {} as unknown as new () => Record<string, unknown>;
BareRecord.prototype = Object.freeze(Object.create(null));

/** Whether the reader below made a record: it holds plain values under names that are allowed. */
export function isReadRecord(value: object): boolean {
  return Object.getPrototypeOf(value) === BareRecord.prototype;
}

const MINUS = 0x2d;
const NUMBER = /^-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?$/;
const MAX_NUMBER_LENGTH = 64;
/** In characters, of lists of numbers that are read in one go. A shorter one isn't worth it. */
const [MIN_LIST_LENGTH, MAX_LIST_LENGTH] = [32, 1_000_000];
/** The engine makes a slice of this length a mere view, which would keep the text of the whole file in memory. */
const VIEW_LENGTH = 13;

/** How deep a document holds tables of records. */
const TABLE_DEPTH = 2;

const [QUOTE, BACKSLASH, COMMA, COLON] = [0x22, 0x5c, 0x2c, 0x3a];
const [OPEN_LIST, CLOSE_LIST, OPEN_RECORD, CLOSE_RECORD] = [0x5b, 0x5d, 0x7b, 0x7d];

/**
 * Reads a file of the ink subsystem: one JSON document in UTF-8. It stops at the first limit, so that a hostile file
 * costs no more than an honest one. `maxStringLength` is for files whose texts are known to be short.
 */
export function readInkJson(bytes: Uint8Array, options: { readonly maxStringLength?: number } = {}): unknown {
  return atOnce(readInkJsonInSteps(bytes, options));
}

/** As `readInkJson`, a step for each record of the tables that the document holds. */
export function readInkJsonInSteps(
  bytes: Uint8Array,
  { maxStringLength = INK_LIMITS.jsonStringLength }: { readonly maxStringLength?: number } = {},
): Generator<void, unknown> {
  if (!Number.isInteger(maxStringLength) || maxStringLength < 1 || maxStringLength > INK_LIMITS.bytes) {
    throw new InkFormatError("invalid-json", "Invalid JSON string budget");
  }
  if (!(bytes instanceof Uint8Array)) throw new InkFormatError("invalid-json", "Ink input must be UTF-8 bytes");
  if (bytes.length > INK_LIMITS.bytes) throw new InkFormatError("too-large", "Ink byte limit exceeded");
  let text: string;
  try {
    // A byte-order mark is kept and then refused: with it equal sheets would have unequal files.
    text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new InkFormatError("invalid-json", "Invalid UTF-8 ink input");
  }
  return new InkJsonReader(text, maxStringLength).read();
}

class InkJsonReader {
  private at = 0;
  private nodes = 0;

  constructor(
    private readonly text: string,
    private readonly maxStringLength: number,
  ) {}

  *read(): Generator<void, unknown> {
    const value = yield* this.readInSteps(1);
    this.next();
    if (this.at < this.text.length) throw invalid();
    return value;
  }

  /** The character after white space, which is not taken yet. NaN at the end. */
  private next(): number {
    const { text } = this;
    let code = text.charCodeAt(this.at);
    while (code === 0x20 || code === 0x0a || code === 0x0d || code === 0x09) {
      this.at += 1;
      code = text.charCodeAt(this.at);
    }
    return code;
  }

  private readValue(depth: number): unknown {
    this.countNode(depth);
    switch (this.next()) {
      case QUOTE:
        return this.readString();
      case OPEN_RECORD:
        return this.readRecord(depth);
      case OPEN_LIST:
        return this.readList(depth);
      case 0x74:
        return this.readWord("true", true);
      case 0x66:
        return this.readWord("false", false);
      case 0x6e:
        return this.readWord("null", null);
      default:
        return this.readNumber();
    }
  }

  private countNode(depth: number): void {
    this.nodes += 1;
    if (depth > INK_LIMITS.depth || this.nodes > INK_LIMITS.jsonNodes) throw tooLarge();
  }

  private readWord<Value>(word: string, value: Value): Value {
    if (!this.text.startsWith(word, this.at)) throw invalid();
    this.at += word.length;
    return value;
  }

  private readNumber(): number {
    const { text } = this;
    const start = this.at;
    const isNegative = text.charCodeAt(start) === MINUS;
    const first = isNegative ? start + 1 : start;
    let at = first;
    let code = text.charCodeAt(at);
    let value = 0;
    while (code >= 0x30 && code <= 0x39) {
      value = value * 10 + code - 0x30;
      at += 1;
      code = text.charCodeAt(at);
    }
    // Nearly all numbers of a sheet are short whole ones.
    const length = at - first;
    if (length > 0 && length < 16 && !isNumberPart(code) && (length === 1 || text.charCodeAt(first) !== 0x30)) {
      this.at = at;
      return isNegative && value !== 0 ? -value : value;
    }
    while (isNumberPart(text.charCodeAt(at))) at += 1;
    this.at = at;
    if (at - start > MAX_NUMBER_LENGTH) throw tooLarge();
    const written = text.slice(start, at);
    if (!NUMBER.test(written)) throw invalid();
    const number = Number(written);
    if (!Number.isFinite(number)) throw invalid();
    return number === 0 ? 0 : number;
  }

  private readString(): string {
    const { text, maxStringLength } = this;
    const start = this.at;
    let at = start + 1;
    let hasEscape = false;
    for (let count = 0; ; count++) {
      const code = text.charCodeAt(at);
      if (code === QUOTE) break;
      // At the end of the text the code is no number, and no comparison holds.
      if (!(code >= 0x20)) throw invalid();
      if (count >= maxStringLength) throw tooLarge();
      if (code === BACKSLASH) {
        hasEscape = true;
        at += this.escapeLength(at);
      } else at += 1;
    }
    this.at = at + 1;
    return hasEscape || at - start > VIEW_LENGTH
      ? (JSON.parse(text.slice(start, at + 1)) as string)
      : text.slice(start + 1, at);
  }

  private escapeLength(at: number): number {
    const { text } = this;
    if (text[at + 1] !== "u") {
      if (text[at + 1] === undefined || !'"\\/bfnrt'.includes(text[at + 1]!)) throw invalid();
      return 2;
    }
    if (!/^[\da-fA-F]{4}$/.test(text.slice(at + 2, at + 6))) throw invalid();
    return 6;
  }

  /** Records of records are read one by one. */
  private *readInSteps(depth: number): Generator<void, unknown> {
    if (depth > TABLE_DEPTH || this.next() !== OPEN_RECORD) return this.readValue(depth);
    this.countNode(depth);
    const record = new BareRecord();
    for (let count = 1, key = this.readKey(record, count); key !== null; key = this.readKey(record, ++count)) {
      record[key] = yield* this.readInSteps(depth + 1);
      yield;
    }
    return record;
  }

  private readRecord(depth: number): Record<string, unknown> {
    const record = new BareRecord();
    for (let count = 1, key = this.readKey(record, count); key !== null; key = this.readKey(record, ++count)) {
      record[key] = this.readValue(depth + 1);
    }
    return record;
  }

  /** The name of the next member, with what stands before and after it, or null after the last one. */
  private readKey(record: Record<string, unknown>, count: number): string | null {
    if (count === 1) {
      this.at += 1;
      if (this.next() === CLOSE_RECORD) {
        this.at += 1;
        return null;
      }
    } else if (this.endsAfterMember(CLOSE_RECORD)) return null;
    if (this.next() !== QUOTE) throw invalid();
    const key = this.readString();
    if (count > INK_LIMITS.jsonObjectKeys) throw tooLarge();
    if (RESERVED_INK_KEYS.has(key) || key in record) throw invalid();
    if (this.next() !== COLON) throw invalid();
    this.at += 1;
    return key;
  }

  private readList(depth: number): unknown[] {
    const list: unknown[] = [];
    this.at += 1;
    if (this.next() === CLOSE_LIST) {
      this.at += 1;
      return list;
    }
    const numbers = this.readShortNumbers();
    if (numbers) return numbers;
    while (true) {
      if (list.length >= INK_LIMITS.jsonArrayLength) throw tooLarge();
      list.push(this.readValue(depth + 1));
      if (this.endsAfterMember(CLOSE_LIST)) return list;
    }
  }

  /**
   * The points of a stroke, nearly all of a file, which the engine reads several times faster. Null for a list that holds
   * anything else; it is then read like any other.
   */
  private readShortNumbers(): number[] | null {
    const { text, at } = this;
    const end = text.indexOf("]", at);
    if (end - at < MIN_LIST_LENGTH || end - at > MAX_LIST_LENGTH || text.charCodeAt(at) === QUOTE) return null;
    let list: unknown[];
    try {
      list = JSON.parse(text.slice(at - 1, end + 1));
    } catch {
      return null;
    }
    for (const number of list) if (!Number.isSafeInteger(number) || Object.is(number, -0)) return null;
    this.nodes += list.length;
    if (this.nodes > INK_LIMITS.jsonNodes) throw tooLarge();
    this.at = end + 1;
    return list as number[];
  }

  private endsAfterMember(closing: number): boolean {
    const code = this.next();
    if (code !== closing && code !== COMMA) throw invalid();
    this.at += 1;
    return code === closing;
  }
}

/** Whether a character can stand in a number: a digit, a sign, a point or the letter e. */
function isNumberPart(code: number): boolean {
  return (
    (code >= 0x30 && code <= 0x39) || code === 0x2d || code === 0x2b || code === 0x2e || code === 0x65 || code === 0x45
  );
}

function invalid(): InkFormatError {
  return new InkFormatError("invalid-json", "Invalid ink JSON");
}

function tooLarge(): InkFormatError {
  return new InkFormatError("too-large", "Ink JSON allocation limit exceeded");
}
