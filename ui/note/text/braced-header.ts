import { CANONICAL_FRONTMATTER_KEYS } from "../frontmatter-keys";
import { readFlowMap } from "./flow-values";
import { findClosingQuote, isCommentOrBlank, PLAIN_KEY } from "./header-lines";
import type { HeaderReader, Stretch, Written, WrittenField, WrittenList } from "./header-reader";
import { unquote } from "./header-texts";
import { ownKeyOf } from "./own-keys";

// Publishing tools write a header as one line of JSON, and people as a map over several lines. To YAML, both are the same.

export interface BracedField extends WrittenField {
  /** The key as it is written, with its quotes. */
  readonly name: Stretch;
}

export interface BracedHeader extends Stretch {
  /** The outer ones, each with the stretch from its key to the end of its value. */
  readonly fields: readonly BracedField[];
  /** Whether a damaged header says somewhere that its note is private. */
  readonly hides: boolean;
}

const START = /^(?:[ \t]*(?:#[^\n]*)?\r?\n)*[ \t]*(?=\{)/;
const HIDING = /(["']?)\bprivate\1\s*:\s*(["']?)(?:true|yes|y|on|1)\b\2/i;

/** Null for other headers, and for a text in braces. With the keys of a note among its own, a map may be damaged. */
export function readBracedHeader(source: string, reader: HeaderReader): BracedHeader | null {
  const start = START.exec(source)?.[0].length;
  if (start === undefined) return null;
  const fields: BracedField[] = [];
  let isWhole = true;
  let member: Member | null = null;
  const endMember = () => {
    const field = member && fieldAt(source, reader, member);
    if (field) fields.push(field);
    else if (member) isWhole = false;
    member = null;
  };
  const end = reader.closingBracket(start, source.length, ({ from, to, depth, isColon }) => {
    if (from === start) return;
    if (depth === 0 || (depth === 1 && source[from] === ",")) endMember();
    else if (!member) member = { from, colon: -1, value: -1, to };
    else {
      if (member.colon >= 0 && member.value < 0) member.value = from;
      if (isColon && depth === 1 && member.colon < 0) member.colon = from;
      member.to = to;
    }
  });
  if (end < 0) endMember();
  const rest = source.slice(end + 1).split("\n");
  if (end < 0 || !rest.every(isCommentOrBlank)) isWhole = false;
  const map = { fields, from: start, to: end < 0 ? source.trimEnd().length : end + 1 };
  // Among others, a key may have no value. Words alone are none.
  const hasValue = fields.length === 0 || fields.some(({ name, lines }) => name.to < lines.to);
  if (isWhole && hasValue) return { ...map, hides: false };
  const isDamaged = fields.some(({ key }) => CANONICAL_FRONTMATTER_KEYS.includes(ownKeyOf(key)));
  return isDamaged ? { ...map, hides: HIDING.test(source) } : null;
}

/** Where the parts of a key with its value begin, and where they end. */
interface Member {
  from: number;
  colon: number;
  value: number;
  to: number;
}

function fieldAt(source: string, reader: HeaderReader, { from, colon, value, to }: Member): BracedField | null {
  const nameEnd = colon < 0 ? to : colon;
  const name = source.slice(from, nameEnd).trimEnd();
  const isQuoted = /^["']/.test(name);
  const isKey = isQuoted ? findClosingQuote(name, 0) === name.length - 1 : PLAIN_KEY.test(name);
  if (!isKey || name.includes("\n")) return null;
  const written: Written =
    value < 0 ? { form: "absent", value: null, from: to, to } : withMaps(source, reader.flowValue({ from: value, to }));
  const place = { column: 0, lines: { from, to }, name: { from, to: from + name.length } };
  return { key: isQuoted ? unquote(name) : name, written, ...place };
}

/** A list that the application wrote may hold maps. */
function withMaps(source: string, written: Written): Written {
  if (written.form !== "brackets") return written;
  const items = written.items.map((item) => {
    const { from, to } = item.written;
    const map = source[from] === "{" ? readFlowMap(source.slice(from, to)) : null;
    return map ? { ...item, written: { ...item.written, form: "map", value: map, fields: [] } as const } : item;
  });
  return { ...written, items, value: items.map((item) => item.written.value) } satisfies WrittenList;
}
