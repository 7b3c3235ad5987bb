import { findClosingQuote, isRestEmpty } from "./header-lines";
import { newMap, readScalar } from "./header-reader";
import { unquote } from "./header-texts";
import type { FrontmatterMap, FrontmatterValue } from "./records";

/** Reads a map in braces, such as `{every: 2, days: [MO, TH]}`. Null for any other text. */
export function readFlowMap(text: string): FrontmatterMap | null {
  const reader = new FlowReader(text);
  try {
    const map = reader.readMap();
    return isRestEmpty(text, reader.at) ? map : null;
  } catch {
    return null;
  }
}

/** A text that is none of what is read here ends the reading with an error. */
class FlowReader {
  at = 0;

  constructor(private readonly text: string) {}

  readMap(): FrontmatterMap {
    const map = newMap();
    this.readEach("{", "}", () => {
      const key = this.readValue(":");
      this.expect(":");
      map[String(key)] = this.readValue(",}");
    });
    return map;
  }

  private readList(): FrontmatterValue[] {
    const items: FrontmatterValue[] = [];
    this.readEach("[", "]", () => items.push(this.readValue(",]")));
    return items;
  }

  private readEach(opening: string, closing: string, readOne: () => void): void {
    this.expect(opening);
    while (this.next() !== closing) {
      readOne();
      if (this.next() !== closing) this.expect(",");
    }
    this.expect(closing);
  }

  /** A value that ends before one of the signs in `ends`. */
  private readValue(ends: string): FrontmatterValue {
    const { text } = this;
    const first = this.next();
    if (first === "{") return this.readMap();
    if (first === "[") return this.readList();
    const from = this.at;
    if (first === '"' || first === "'") {
      this.at = findClosingQuote(text, from) + 1;
      if (this.at === 0) throw new SyntaxError("A quote isn't closed.");
      return unquote(text.slice(from, this.at));
    }
    // A time of day has a colon, too: one that ends a key stands before a blank.
    const isEnd = (at: number) => ends.includes(text[at]!) && (text[at] !== ":" || /\s/.test(text[at + 1] ?? " "));
    while (this.at < text.length && !isEnd(this.at)) this.at += 1;
    return readScalar(text.slice(from, this.at).trim() || "null");
  }

  private next(): string | undefined {
    while (/\s/.test(this.text[this.at] ?? "x")) this.at += 1;
    return this.text[this.at];
  }

  private expect(sign: string): void {
    if (this.next() !== sign) throw new SyntaxError(`${sign} is missing.`);
    this.at += 1;
  }
}
