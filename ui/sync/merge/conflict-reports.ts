import { compareText } from "../../../shared/json/values";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { REPORT_ID_LINE, REPORT_SECTION_START } from "../../records/sync/conflict";

/**
 * Brings the reports of several devices about one file together. Each section has its id: one that either side added
 * comes in, one that either side removed goes. Null stands for no report, also in the answer. Undefined when one of
 * them can't be read.
 */
export function mergeConflictReports(
  base: Uint8Array | null,
  ours: Uint8Array | null,
  theirs: Uint8Array | null,
): Uint8Array | null | undefined {
  const [before, left, right] = [base, ours, theirs].map((bytes) => readReport(bytes));
  if (!before || !left || !right) return undefined;
  const ids = new Set([...left.sections.keys(), ...right.sections.keys()]);
  const kept = [...ids].filter((id) => (left.sections.has(id) && right.sections.has(id)) || !before.sections.has(id));
  if (kept.length === 0) return null;
  const texts = kept.map((id) => latest(before.sections.get(id), left.sections.get(id), right.sections.get(id)));
  // A device on which the report is open as a note gives it a header. Whoever took that away again would do so for ever.
  const head = left.head && right.head ? latest(before.head, left.head, right.head) : left.head || right.head;
  return new TextEncoder().encode(head + texts.sort(compareText).join(""));
}

/** The text of the side that changed it. Both may have described one conflict, each at its own time. */
function latest(before: string | undefined, left: string | undefined, right: string | undefined): string {
  if (left === before) return right ?? "";
  if (right === before) return left ?? "";
  return [left, right].filter((text) => text !== undefined).sort(compareText)[0]!;
}

interface ConflictReport {
  readonly head: string;
  /** By the conflict's id, which may be missing in what people wrote themselves. */
  readonly sections: ReadonlyMap<string, string>;
}

function readReport(bytes: Uint8Array | null): ConflictReport | null {
  const text = bytes ? decodeUtf8(bytes) : "";
  if (text === null) return null;
  const [head = "", ...rest] = text.split(REPORT_SECTION_START);
  const sections = rest.map((section) => {
    const line = section.split("\n").find((part) => part.startsWith(REPORT_ID_LINE));
    return [line ?? section, REPORT_SECTION_START + section] as const;
  });
  return { head, sections: new Map(sections) };
}
