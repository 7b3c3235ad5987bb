/*
 * Checks that ensureBlockAnchor gives a block one lasting anchor, whether the note is a file or
 * held by an editing surface. An in-memory port stands between the function and a body string, and
 * keeps a log of where each write went. The first group covers plain calls, the second calls with
 * a guard, which states the source and heading that the caller saw. Refusals must leave the body
 * as it was.
 */
import { describe, expect, it } from "vitest";
import { listHeadingNames } from "../text/headings";
import type { BlockAnchorPort } from "./block-anchor-port";
import { type AnchorGuard, type EnsureAnchorOptions, ensureBlockAnchor } from "./ensure-block-anchor";
import { findBlockByAnchor } from "./markdown-blocks";

/** A note that is a file, or owned by an editing surface. */
function note(body: string | null, owner: "file" | "surface" = "file") {
  // Tests read the body and the log after a call, so both live in one object that the port changes
  // in place.
  const state = { body, writes: [] as string[] };
  let last: Promise<unknown> = Promise.resolve();
  const insert = (offset: number, text: string) => {
    state.body = (state.body ?? "").slice(0, offset) + text + (state.body ?? "").slice(offset);
  };
  const port: BlockAnchorPort = {
    withMutationLock(_, work) {
      // Work is chained to the previous call whether that one succeeded or failed; with a single
      // handler, one rejection would keep all later work from running.
      const result = last.then(work, work);
      last = result;
      return result;
    },
    // Null tells the function that no surface holds the note, matching the handled: false below.
    readRegisteredBody: () => (owner === "surface" ? state.body : null),
    async applyRegisteredBodyEdit(_, __, mutate) {
      if (owner !== "surface") return { handled: false };
      const edit = mutate(state.body ?? "");
      // An edit without an insert still returns its value but logs nothing, so the log counts real
      // changes only.
      if (edit.insert) {
        state.writes.push("surface");
        insert(edit.insert.offset, edit.insert.text);
      }
      return { handled: true, value: edit.value };
    },
    readBody: async () => state.body,
    async reviseBody(_, change) {
      // Logged before the change runs, so even a revision that throws would show up as a write.
      state.writes.push("file");
      state.body = change(state.body!);
    },
  };
  const ensure = (lineStart: number, lineEnd = lineStart, options?: EnsureAnchorOptions) =>
    ensureBlockAnchor(port, "n", { lineStart, lineEnd }, options);
  return { state, ensure };
}

describe("ensureBlockAnchor", () => {
  it.each(["file", "surface"] as const)("anchors a block once through the %s", async (owner) => {
    const { state, ensure } = note("One\r\ntwo\r\n\r\nthree", owner);
    // Both calls start before either has finished. The lock makes the second one see the body with
    // the first anchor in it, so it must return that id without another write.
    const [first, second] = await Promise.all([ensure(0, 1), ensure(0, 1)]);
    expect(second).toBe(first);
    // The anchor stands before the CRLF of the block's last line, and the other line breaks stay
    // as they were.
    expect(state.body).toBe(`One\r\ntwo <!--^=${first}-->\r\n\r\nthree`);
    expect(state.writes).toEqual([owner]);
    expect(findBlockByAnchor(state.body ?? "", first!)?.lineEnd).toBe(1);
  });

  it("leaves a heading its name that is closed by signs", async () => {
    const { state, ensure } = note("## Closed ##  \ntext");
    const id = await ensure(0);
    // Closing signs count as such only at the end of a heading line. An anchor behind them would
    // make them part of the name.
    expect(state.body).toBe(`## Closed <!--^=${id}--> ##  \ntext`);
    expect(listHeadingNames(state.body!)).toMatchObject([{ text: "Closed" }]);
  });

  it("says which note is missing, and writes nowhere when the block is gone", async () => {
    await expect(note(null).ensure(0)).rejects.toThrow("ensureBlockAnchor: note not found: n");
    const short = note("One");
    await expect(short.ensure(4)).rejects.toMatchObject({ code: "source-changed" });
    expect(short.state.writes).toEqual([]);
  });
});

describe("a guarded heading", () => {
  // "Intro" and its break take six characters and "## Aims" seven, hence the heading range from 6
  // to 13 in the guard, without the CR.
  const source = "Intro\n## Aims\r\ntext";
  const guard = (expectedSource = source): AnchorGuard => ({
    expectedSource,
    expectedRevision: {},
    heading: { from: 6, to: 13, text: "## Aims", lineStart: 1, lineEnd: 2 },
  });

  it.each([
    ["block", /^Intro\n## Aims <!--\^=[\w-]{8,}-->\r\ntext$/],
    ["mindmap", /^Intro\n## Aims <!--mm:[a-z\d]{2,16}-->\r\ntext$/],
  ] as const)("gets its %s anchor once, also when the answer got lost", async (marker, expected) => {
    const { state, ensure } = note(source, "surface");
    const first = await ensure(1, 1, { guard: guard(), marker });
    expect(state.body).toMatch(expected);
    // The guard still describes the body before the first insert, as a caller would repeat it that
    // never got its answer. It must get the same id, not source-changed.
    expect(await ensure(1, 1, { guard: guard(), marker })).toBe(first);
    expect(state.writes).toHaveLength(1);
  });

  it("keeps an anchor that it has", async () => {
    const body = "Intro\n## Aims ^aims\n";
    // The text is 13 characters long with its anchor, so it ends at 6 + 13 = 19.
    const heading = { from: 6, to: 19, text: "## Aims ^aims", lineStart: 1, lineEnd: 2 };
    const { state, ensure } = note(body, "surface");
    // The existing anchor wins even though a mindmap marker is asked for.
    expect(await ensure(1, 1, { guard: { ...guard(body), heading }, marker: "mindmap" })).toBe("aims");
    expect(state.writes).toEqual([]);
  });

  const plain = guard();
  // For bodies that begin with the heading, so its range starts at 0 and ends at the length of its
  // text.
  const withHeading = (body: string, text: string): AnchorGuard => ({
    ...guard(body),
    heading: { from: 0, to: text.length, text, lineStart: 0, lineEnd: 1 },
  });
  const twice = "# A ^twin\n\nb ^twin";
  const noded = "# A <!--mm:ab-->";
  // The first two guards contradict themselves: a range of eight characters for a text of seven,
  // and no revision. In the others the guard is well formed but the body, the line or the anchors
  // do not fit it; "text", for one, is no heading.
  it.each([
    ["invalid-evidence", source, 1, { guard: { ...plain, heading: { ...plain.heading, to: 14 } } }],
    ["invalid-evidence", source, 1, { guard: { ...plain, expectedRevision: null as never } }],
    ["source-changed", `${source} typed`, 1, { guard: plain }],
    ["heading-changed", source, 0, { guard: plain }],
    ["heading-changed", "text", 0, { guard: withHeading("text", "text") }],
    ["ambiguous-anchor", twice, 0, { guard: withHeading(twice, "# A ^twin") }],
    ["ambiguous-anchor", noded, 0, { guard: withHeading(noded, noded), marker: "mindmap" }],
  ] as const)("is refused with %s for %j", async (code, body, line, options) => {
    const { state, ensure } = note(body, "surface");
    await expect(ensure(line, line, options)).rejects.toMatchObject({ name: "BlockAnchorError", code });
    expect(state.body).toBe(body);
  });

  it("is refused when no surface has the note open", async () => {
    // The note belongs to a file here, and a guarded call does not fall back to writing that.
    await expect(note(source).ensure(1, 1, { guard: plain })).rejects.toMatchObject({ code: "session-unavailable" });
  });
});
