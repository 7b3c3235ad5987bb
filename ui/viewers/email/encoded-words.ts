import { decodeUtf8 } from "../../note/text/decode-utf8";

/** As in `=?utf-8?B?S8O8Y2hl?=`. */
const WORD = /=\?([\w-]+)(?:\*[\w-]*)?\?([bq])\?([^?\s]*)\?=/gi;
const NEIGHBOURS = /=\?([\w-]+)(?:\*[\w-]*)?\?[bq]\?[^?\s]*\?=(?:\s+=\?\1(?:\*[\w-]*)?\?[bq]\?[^?\s]*\?=)+/gi;

/**
 * Headers in which each text is encoded in one piece. Mail programs cut long subjects after some bytes, also within a
 * letter, and a reader that decodes piece after piece gets two broken ones.
 */
export function joinEncodedWords(headers: string): string {
  return headers.replace(NEIGHBOURS, (words, charset: string) => {
    const bytes = Array.from(words.matchAll(WORD), ([, , encoding, text]) => bytesOf(encoding!, text!)).join("");
    return `=?${charset}?B?${btoa(bytes)}?=`;
  });
}

/** As a text with one character for each byte. */
function bytesOf(encoding: string, text: string): string {
  if (encoding.toLowerCase() === "b") {
    try {
      return atob(text.replace(/[^a-z\d+/]/gi, ""));
    } catch {
      return "";
    }
  }
  return text
    .replaceAll("_", " ")
    .replace(/=([\da-f]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
}

/** What the bytes from 80 to 9F are in the encoding as which browsers read ASCII. */
const UPPER = new TextDecoder("windows-1252").decode(Uint8Array.from({ length: 32 }, (_, at) => 0x80 + at));

/** A text that was read as ASCII although its letters are UTF-8; any other as it is. */
export function readAsUtf8(text: string): string {
  if (!/[\x80-\uffff]/.test(text)) return text;
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    const upper = code > 0xff ? UPPER.indexOf(text[at]!) : -1;
    if (code > 0xff && upper < 0) return text;
    bytes[at] = upper < 0 ? code : 0x80 + upper;
  }
  return decodeUtf8(bytes) ?? text;
}
