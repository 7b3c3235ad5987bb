/*
 * Checks the reference code in three stages: where one written reference leads, what is extracted
 * from a note or a JSON document, and what the dependency graph answers about the resulting
 * records. Most record and graph cases go through the same path: a source is made, its text is
 * extracted, and a record is built against a test context that holds the listed files. The graph
 * cases then feed such records into a fresh graph, so no case depends on what another one left
 * behind.
 */
import { describe, expect, it, vi } from "vitest";
import { ReferenceDependencyGraph } from "./dependency-graph";
import { buildReferenceRecord, extractReferences } from "./extract";
import type { ReferenceKind, ReferenceSource, ReferenceSourceFormat } from "./records";
import { resolveReferenceTarget } from "./resolve-target";
import { testContext } from "./test-vault";

function sourceAt(path: string, format: ReferenceSourceFormat = "markdown"): ReferenceSource {
  // The path also serves as the owner path, which is why the paging case further down can exclude
  // an owner by naming a file.
  return { path, ownerPath: path, title: path, format };
}

function recordOf(path: string, text: string, files: readonly string[] = [], format?: ReferenceSourceFormat) {
  // An omitted format arrives as undefined, so the default of the helper above applies and the
  // text is read as markdown.
  const source = sourceAt(path, format);
  return buildReferenceRecord(
    source,
    extractReferences(source.format, text),
    "0".repeat(64),
    testContext(new Set(files)),
  );
}

describe("where a reference leads", () => {
  // Each row gives the source path, kind, written text, existing files and expected answer. For
  // "img.png" written in a/b.md, a lone img.png at the root is found as canonical. Once a/img.png
  // exists too, the neighbour wins as relative, and with neither file the missing path is reported
  // beside the source, as a/img.png.
  it.each<[string, ReferenceKind, string, string[], string | null]>([
    ["a/b.md", "markdown-link", "../img/x.png", ["img/x.png"], "resolved img/x.png relative"],
    ["a/b.md", "markdown-link", "img.png", ["img.png"], "resolved img.png canonical"],
    ["a/b.md", "markdown-link", "img.png", ["img.png", "a/img.png"], "resolved a/img.png relative"],
    ["a/b.md", "markdown-link", "img.png", [], "missing a/img.png relative"],
    ["b.md", "markdown-image", "x.png", [], "missing x.png relative"],
    ["a/b.md", "markdown-link", "/docs/x%20y.png?a#b", ["docs/x y.png"], "resolved docs/x y.png root"],
    ["a/b.md", "markdown-link", "https://example.org/x.png", [], null],
    ["a/b.md", "markdown-link", "#heading", [], null],
    ["a/b.md", "markdown-link", "100%.png", [], null],
    ["a/b.md", "wikilink", "Plan", ["x/Plan.md"], "resolved x/Plan.md"],
    ["a/b.md", "wikilink", "Meeting", [], null],
    ["a/b.md", "wiki-image", "photo.png", ["b/c/photo.png", "a/photo.png"], "ambiguous a/photo.png wiki"],
    ["a/b.md", "wiki-image", "photo.png", [], "missing photo.png wiki"],
    [
      "a/b.md",
      "wiki-image",
      "sub/photo.png",
      ["x/sub/photo.png", "x/notsub/photo.png"],
      "resolved x/sub/photo.png wiki",
    ],
    ["a/b.md", "wiki-image", "./photo.png", ["a/photo.png", "photo.png"], "resolved a/photo.png relative"],
    ["a/b.md", "wiki-image", "../photo.png", ["photo.png"], "resolved photo.png relative"],
    ["a/b.md", "wiki-image", "./photo.png", ["c/photo.png"], "resolved c/photo.png wiki"],
    ["a/b.md", "markdown-image", "/photo.png", ["c/photo.png"], "resolved c/photo.png root"],
    ["a/b.md", "markdown-image", "./photo.png", ["c/photo.png"], "resolved c/photo.png wiki"],
    ["a/b.md", "image-property", "./cover.png", ["a/cover.png", "cover.png"], "resolved a/cover.png canonical"],
    ["a/b.md", "image-property", "../cover.png", [], "missing cover.png canonical"],
    ["a/b.md", "image-property", "![[../cover.png]]", ["cover.png"], "resolved cover.png wiki"],
    ["a/b.md", "image-property", "![[cover.png|Cover]]", ["x/cover.png"], "resolved x/cover.png wiki"],
    ["a/b.md", "image-property", "covers/cover.png", ["covers/cover.png"], "resolved covers/cover.png canonical"],
    ["a/b.md", "reference-property", "gone", [], "missing gone"],
    [
      "a/b.md",
      "pdf-annotation",
      "quimbel-pdf://open?path=docs%2Fa.pdf&page=2",
      ["docs/a.pdf"],
      "resolved docs/a.pdf pdf",
    ],
    ["a/b.md", "pdf-annotation", "quimbel-pdf://view?path=docs%2Fa.pdf", ["docs/a.pdf"], null],
  ])("in %s, %s %s with files %j", (path, kind, raw, files, expected) => {
    const found = resolveReferenceTarget(raw, kind, sourceAt(path), testContext(new Set(files)));
    // A target carries either a path or an id, and both are compared as plain text, as in "missing
    // gone" for a property.
    const target = found?.target.kind === "path" ? found.target.path : found?.target.id;
    // Dropping empty parts lets a result without a path style read as two words, such as "resolved
    // x/Plan.md". A null result passes through the && and has to equal the null of its row.
    expect(found && [found.resolution, target, found.pathStyle].filter(Boolean).join(" ")).toBe(expected);
  });

  it("looks for no file that is called as a picture that is written into its link", () => {
    const exists = vi.fn(() => false);
    // The payload repeats eight characters a thousand times and contains slashes, so it could pass
    // for a very long relative path.
    const picture = `data:image/png;base64,${"iVBO/w0K".repeat(1000)}`;
    const context = { ...testContext(new Set()), exists };
    expect(resolveReferenceTarget(picture, "markdown-image", sourceAt("a/b.md"), context)).toBeNull();
    // A null answer alone would also fit a failed lookup, so this is what proves that no lookup
    // took place.
    expect(exists).not.toHaveBeenCalled();
  });
});

describe("what is found in a file", () => {
  it("counts links that are written alike, and reads properties by their definitions", () => {
    // Both cover and mood hold a.png, but only the one defined as an image may yield a reference.
    // The link in backticks is code and must not be counted.
    const text =
      "---\nid: n\ncover: a.png\nmood: a.png\nby: [ann, bo]\n---\n[[x.png]] and [[x.png]], ![[x.png]]\n\n`[[y.png]]`\n";
    const extract = extractReferences("markdown", text);
    // Extraction sees only the format and the text, so these definitions can first take effect
    // when the record is built.
    const context = testContext(new Set(["x.png", "a.png"]), {
      cover: { type: "image" },
      mood: { type: "list" },
      by: { type: "reference" },
    });
    const { references } = buildReferenceRecord(sourceAt("n.md"), extract, "0".repeat(64), context);
    // Two plain links to x.png merge into one reference with count 2, while the embedded one stays
    // apart because its kind differs. The two names in the list under "by" give two references
    // with the same locator.
    expect(references.map(({ kind, locator, count }) => [kind, locator, count])).toEqual([
      ["wikilink", "body", 2],
      ["wiki-image", "body", 1],
      ["image-property", "cover", 1],
      ["reference-property", "by", 1],
      ["reference-property", "by", 1],
    ]);
  });

  // Expected entries list raw text, locator, note flag and canvas card. The web link on node 3
  // yields no entry, and neither does the empty slot in the blocks document. A block image is
  // located by a JSON list of block, slot and widget ids.
  it.each<[ReferenceSourceFormat, unknown, unknown[]]>([
    [
      "canvas",
      {
        nodes: [
          { id: "1", type: "item-card", props: { target: { kind: "asset", path: "a.png" } } },
          { id: "2", type: "block-card", props: { mode: "section", target: { kind: "block", id: "n", blockId: "b" } } },
          { id: "3", type: "link-card", props: { target: { kind: "url", url: "https://example.org" } } },
          { id: "4", type: "note-card", props: { noteId: "old" } },
        ],
      },
      [
        ["a.png", "1", undefined, { type: "file" }],
        ["n", "2", true, { type: "section", blockId: "b" }],
        ["old", "4", true, { type: "file" }],
      ],
    ],
    [
      "blocks",
      {
        blocks: {
          r: {
            props: { slots: [{ id: "s", widget: { id: "w", type: "asset-image", props: { path: "a.png" } } }, {}] },
          },
        },
      },
      [["a.png", '["r","s","w"]', undefined, undefined]],
    ],
    [
      "routines",
      { __schema: 1, bank: { name: "Bank", source: { assetPath: "b.csv" } } },
      [["b.csv", "bank", undefined, undefined]],
    ],
    [
      "ink",
      { version: 1, links: { l: { id: "l", target: { kind: "note", id: "n" } } } },
      [["n", "l", true, undefined]],
    ],
  ])("reads a %s file", (format, document, expected) => {
    const { specifications, unsupported } = extractReferences(format, JSON.stringify(document));
    const found = specifications.map(({ raw, locator, noteTarget, canvasCard }) => [
      raw,
      locator,
      noteTarget,
      canvasCard,
    ]);
    // Checking the flag together with the entries shows that a skipped web link does not make the
    // document count as unsupported.
    expect({ found, unsupported }).toEqual({ found: expected, unsupported: false });
  });

  // The rows cover text that is not JSON, nodes that are no list, another ink version, and a link
  // stored under key "a" whose own id is "b". Each has to set the flag rather than throw.
  it.each<[ReferenceSourceFormat, string]>([
    ["canvas", "{ torn"],
    ["canvas", '{"nodes":{}}'],
    ["ink", '{"version":2}'],
    ["ink", '{"version":1,"links":{"a":{"id":"b","target":{"kind":"note","id":"n"}}}}'],
  ])("says that there may be more in a %s file with %s", (format, text) => {
    expect(extractReferences(format, text).unsupported).toBe(true);
  });
});

describe("who refers to whom", () => {
  const files = ["img/a.png", "a/x.md"];
  const graphOf = (...records: ReturnType<typeof recordOf>[]) => {
    const graph = new ReferenceDependencyGraph();
    for (const record of records) graph.replace(record);
    return graph;
  };

  it("finds the sources that a file's coming or going may concern", () => {
    const graph = graphOf(recordOf("notes/x.md", "[[Plan.md]]"), recordOf("p.md", "---\ncover: x\n---\n"));
    // The link names Plan.md without a folder, so a file of that name in any of these folders, and
    // in any letter case, may change where it leads.
    for (const path of ["Plan.md", "notes/Plan.md", "Archive/plan.md", "Other/PLAN.MD"]) {
      expect([...graph.dependingOnPath(path)]).toEqual(["notes/x.md"]);
    }
    // The whole file name has to match, since Plan.md is no more than similar to Plans.md.
    expect(graph.dependingOnPath("Plans.md").size).toBe(0);
  });

  it("finds what a move touches by whole folders", () => {
    const graph = graphOf(recordOf("a/x.md", ""), recordOf("ab/x.md", ""), recordOf("n.md", "![](img/a.png)", files));
    const touchedBy = (from: string) => graph.affectedByMoves([{ from }]).map(({ source }) => source.path);
    // A record is touched when its source moves, as with "a", or when its target does, as with
    // "img". Neither ab/x.md nor "im" matches, because a shared beginning is not a shared folder.
    expect([touchedBy("a"), touchedBy("img"), touchedBy("im")]).toEqual([["a/x.md"], ["n.md"], []]);
    // Replacing a record under the same path removes its old edges: the size stays 3 while the
    // edge count falls to 0.
    graph.replace(recordOf("n.md", "no picture"));
    expect([touchedBy("img"), graph.size, graph.edgeCount]).toEqual([[], 3, 0]);
  });

  it("answers in pages, with totals over all of them", () => {
    const graph = graphOf(
      recordOf("1.md", "![](img/a.png) ![](img/a.png)", files),
      recordOf("2.md", "![](img/a.png) [](img/a.png)", files),
      recordOf("gone.md", "![](img/a.png)", files),
    );
    const target = { kind: "path", path: "img/a.png" } as const;
    const excludedOwners = new Set(["gone.md"]);
    const page = (offset: number, limit: number) => {
      // The target is passed twice on purpose, and targetCount still has to be 1.
      const { rows, ...totals } = graph.impact([target, target], { excludedOwners, offset, limit });
      return { ...totals, rows: rows.map(({ source, kind }) => `${source.path} ${kind}`) };
    };
    // The count adds up occurrences, not rows: two pictures in 1.md, then one picture and one link
    // in 2.md, make 4 in 3 rows. The excluded gone.md adds nothing.
    const totals = { count: 4, sourceCount: 2, targetCount: 1 };
    expect(page(0, 0)).toEqual({ ...totals, rows: [], hasMore: true });
    // Offset and limit work on rows, so starting at 1 and taking 2 reaches the end of the 3 rows
    // and leaves no more.
    expect(page(1, 2)).toEqual({ ...totals, rows: ["2.md markdown-image", "2.md markdown-link"], hasMore: false });
    expect(page(9, 2)).toEqual({ ...totals, rows: [], hasMore: false });
  });
});
