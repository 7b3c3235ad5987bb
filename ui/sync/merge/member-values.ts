import { isPlainObject } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { patchNoteFile } from "../../note/text/note-file";
import { identityMapOf } from "../../records/search/identity-order";
import type { MemberPath } from "../../records/sync/merge-outcome";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { encodeJson, readJson } from "./json-merge";

// Single values of files that are merged value by value: properties of notes, and members of settings.

/** Undefined where there is none, or the file can't be read. */
export function readMember(path: string, bytes: Uint8Array, member: MemberPath): unknown {
  const text = decodeUtf8(bytes) ?? "";
  if (syncedFileKind(path) === "note") return ownValue(parseFrontmatter(withoutMark(text)).data, member[0]!);
  return member.reduce<unknown>(memberOf, readJson(text));
}

/** The file with another value there. */
export function writeMember(path: string, bytes: Uint8Array, member: MemberPath, value: unknown): Uint8Array {
  const text = decodeUtf8(bytes) ?? "";
  if (syncedFileKind(path) !== "note") return encodeJson(withMember(readJson(text), member, value));
  const { data, content } = parseFrontmatter(withoutMark(text));
  return new TextEncoder().encode(patchNoteFile(text, { ...data, [member[0]!]: value as string }, content));
}

/** The names by which people know what is on the way to a value, such as that of a type. */
export function namesOnTheWay(bytes: Uint8Array, member: MemberPath): readonly string[] {
  let value = readJson(decodeUtf8(bytes) ?? "");
  return member.slice(0, -1).flatMap((part) => {
    value = memberOf(value, part);
    const names = ["label", "title", "name"].map((name) => memberOf(value, name));
    const name = names.find((one) => typeof one === "string" && one !== "");
    // What merely holds others is named by the file.
    return typeof name === "string" ? [name] : isPlainObject(value) && !hasIdentity(part) ? [part] : [];
  });
}

function hasIdentity(part: string): boolean {
  return /^(?:id|key):/.test(part);
}

function memberOf(value: unknown, part: string): unknown {
  if (Array.isArray(value)) return identityMapOf(value)?.get(part);
  return isPlainObject(value) ? ownValue(value, part) : undefined;
}

function withMember(value: unknown, [part, ...rest]: MemberPath, wanted: unknown): unknown {
  if (part === undefined) return wanted;
  if (Array.isArray(value)) {
    const element = memberOf(value, part);
    return value.map((other: unknown) => (other === element ? withMember(other, rest, wanted) : other));
  }
  return isPlainObject(value) ? { ...value, [part]: withMember(ownValue(value, part), rest, wanted) } : value;
}

function withoutMark(text: string): string {
  return text.replace(/^\ufeff/, "");
}
