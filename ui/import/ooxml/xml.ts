import type { FileEntry } from "@zip.js/zip.js";
import { SaxesParser } from "saxes";
import type { OfficeResourceBudget } from "./budget";
import { normalizeOfficeError, OfficePackageError, OfficeParseStop } from "./errors";

export type XmlAttributes = Readonly<Record<string, string>>;

export interface OfficeXmlHandlers {
  /** The local name that the part's first element has to have. */
  readonly root: string;
  /** The namespaces in which that element may stand. All others are told by their local names alone. */
  readonly namespaces: ReadonlySet<string>;
  /** Names are given as written, with their prefixes. */
  open?(name: string, attributes: XmlAttributes): void;
  text?(text: string): void;
  close?(name: string): void;
}

/** A name without its prefix. */
export const localXmlName = (name: string): string => name.slice(name.indexOf(":") + 1);

/** The attribute of that local name, whatever its prefix. */
export function xmlAttribute(attributes: XmlAttributes, local: string): string | undefined {
  const own = attributes[local];
  if (own !== undefined) return own;
  const name = Object.keys(attributes).find((key) => localXmlName(key) === local);
  return name && attributes[name];
}

/**
 * Reads a part as a stream of events, never as one text. Completes early when a handler throws an `OfficeParseStop`.
 * Declarations of document types, which can make a small part grow without bounds, are refused.
 */
export async function streamOfficeXml(
  entry: FileEntry,
  budget: OfficeResourceBudget,
  handlers: OfficeXmlHandlers,
): Promise<void> {
  const place = { entry: entry.filename };
  budget.cancel(place);
  budget.addUncompressed(entry.uncompressedSize, place);
  budget.allocation(entry.uncompressedSize * 2, place);

  /** What a handler or the budget threw. The parser and the archive's streams would bury it. */
  let thrown: unknown = null;
  let hasRoot = false;
  const guarded =
    <Event>(handle: (event: Event) => void) =>
    (event: Event) => {
      if (thrown) return;
      try {
        budget.operation(place);
        handle(event);
      } catch (error) {
        thrown = error;
        throw error;
      }
    };
  const refuse = guarded(() => {
    throw new OfficePackageError("unsupported-package", place);
  });

  const parser = new SaxesParser({ xmlns: false, position: false });
  parser.on(
    "opentag",
    guarded(({ name, attributes }: { name: string; attributes: Record<string, string> }) => {
      if (!hasRoot) {
        hasRoot = true;
        const prefix = name.includes(":") ? `:${name.slice(0, name.indexOf(":"))}` : "";
        if (localXmlName(name) !== handlers.root || !handlers.namespaces.has(attributes[`xmlns${prefix}`] ?? ""))
          throw new OfficePackageError("unsupported-package", place);
      }
      handlers.open?.(name, attributes);
    }),
  );
  parser.on(
    "closetag",
    guarded(({ name }: { name: string }) => handlers.close?.(name)),
  );
  const onText = guarded((text: string) => handlers.text?.(text));
  parser.on("text", onText);
  parser.on("cdata", onText);
  parser.on("doctype", refuse);
  parser.on("error", (error) => {
    thrown ??= new OfficePackageError("malformed-xml", place, { cause: error });
    throw error;
  });

  let decoder: TextDecoder | null = null;
  const decode = (chunk?: Uint8Array) => {
    try {
      decoder ??= new TextDecoder(encodingOf(chunk), { fatal: true });
      return chunk ? decoder.decode(chunk, { stream: true }) : decoder.decode();
    } catch (error) {
      thrown ??= new OfficePackageError("malformed-xml", place, { cause: error });
      throw error;
    }
  };
  const feed = (text: string) => {
    if (text === "") return;
    try {
      budget.xml(text.length, place);
    } catch (error) {
      thrown ??= error;
    }
    if (thrown) throw thrown;
    parser.write(text);
  };

  try {
    await readEntry(entry, budget, (chunk) => feed(decode(chunk)));
    feed(decode());
    parser.close();
    if (!hasRoot) throw new OfficePackageError("malformed-xml", place);
  } catch (error) {
    if (thrown instanceof OfficeParseStop) return;
    throw normalizeOfficeError(thrown ?? error, budget.signal, place);
  }
}

/** Parts are written in UTF-8 or UTF-16, which the first two bytes tell: a mark, or the half of a sign. */
function encodingOf([first, second]: Uint8Array = new Uint8Array()): string {
  if (first === 0xff || second === 0) return "utf-16le";
  return first === 0xfe || first === 0 ? "utf-16be" : "utf-8";
}

/** The bytes of an entry that declares no more than `maxBytes`. */
export async function readOfficeEntryBytes(
  entry: FileEntry,
  budget: OfficeResourceBudget,
  maxBytes: number,
): Promise<Uint8Array<ArrayBuffer>> {
  const place = { entry: entry.filename };
  const size = entry.uncompressedSize;
  budget.cancel(place);
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 1 || size > maxBytes)
    throw new OfficePackageError("entry-size-limit", place);
  budget.addUncompressed(size, place);
  budget.allocation(size * 2, place);
  const bytes = new Uint8Array(size);
  let filled = 0;
  try {
    await readEntry(entry, budget, (chunk) => {
      budget.operation(place);
      bytes.set(chunk, filled);
      filled += chunk.length;
    });
  } catch (error) {
    throw normalizeOfficeError(error, budget.signal, place);
  }
  return bytes;
}

/** How much is handed on at a time, so that a reader on the window's own thread can pause in between. */
const CHUNK_BYTES = 64 * 1024;

/** Hands on an entry's data, which has to be exactly as long as the entry says. */
async function readEntry(
  entry: FileEntry,
  budget: OfficeResourceBudget,
  take: (chunk: Uint8Array) => void,
): Promise<void> {
  const place = { entry: entry.filename };
  let read = 0;
  const sink = new WritableStream<Uint8Array>({
    write(data) {
      if (!(data instanceof Uint8Array)) throw new OfficePackageError("malformed-archive", place);
      for (let from = 0; from < data.length; from += CHUNK_BYTES) {
        const chunk = data.subarray(from, from + CHUNK_BYTES);
        budget.cancel(place);
        read += chunk.length;
        if (read > entry.uncompressedSize) throw new OfficePackageError("malformed-archive", place);
        take(chunk);
      }
    },
  });
  await entry.getData(sink, {
    strictness: "strict",
    useWebWorkers: false,
    ...(budget.signal && { signal: budget.signal }),
  });
  budget.cancel(place);
  if (read !== entry.uncompressedSize) throw new OfficePackageError("malformed-archive", place);
}
