/*
 * Drives commitNoteTypeChange through a whole test vault and looks at the answer as well as at the
 * file left behind. A plan is made by the real planner from a header written in the test or read
 * back from the vault, then committed against the stored note. The revision function and the
 * generations are shared between planning and committing, because the commit compares the two
 * sides. Failures are staged with a hook on the file steps, which has to be taken off before later
 * steps may succeed.
 */
import { afterEach, expect, it, vi } from "vitest";
import { canonicalJson } from "../../../../shared/json/canonical-json";
import { contentRevision } from "../../../../shared/json/digest";
import type { NoteFrontmatter } from "../../../note/text/records";
import { parseNoteTypeRegistryDocument } from "../../../note/types/registry-file";
import { planNoteTypeChange } from "../../../note/types/type-change-planner";
import { openTestVault, type TestVault } from "../test-vault";

/**
 * Every vault a test opens has to end up here, also one opened again after a restart. The cleanup
 * empties the list with splice, so no vault is shut down twice.
 */
const opened: TestVault[] = [];
/**
 * The two types share no property: from book to film, director comes while author and pages go.
 */
const TYPES = JSON.stringify({
  book: { label: "Book", properties: [{ key: "author" }, { key: "pages" }] },
  film: { label: "Film", properties: [{ key: "director" }] },
});
const open = async (note: string, others: Readonly<Record<string, string>> = {}) => {
  // The types file comes last in the object, so other files given by a test cannot replace it.
  const vault = await openTestVault({ "A.md": note, ...others, ".quimbel/note-types.json": TYPES });
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  vi.restoreAllMocks();
  for (const { data } of opened.splice(0)) await data.shutdown();
});

/**
 * One property has a value and one is empty, so that "remove-empty" takes pages away and leaves
 * author.
 */
const BOOK = '---\nid: a\ntitle: A\ntype: book\nauthor: Ada\npages: ""\n---\nText';
/**
 * These have to equal the generation and propertyGeneration that plan() gives its snapshot,
 * otherwise the commit answers with the conflict "definition-revision".
 */
const GENERATIONS = { noteTypes: 1, propertyDefinitions: 1 };
/**
 * The time of change is left out, so a write that only moves it keeps the revision. The first
 * argument is unused, which is why plan() can pass null for it.
 */
const revision = (_meta: unknown, { updated: _, ...rest }: NoteFrontmatter) => contentRevision(canonicalJson(rest));
const OPTIONS = { removalPolicy: "keep", noteRevision: revision, currentDefinitionGenerations: () => GENERATIONS };

/**
 * Parses the same text that open() stores as the types file, so the source revision in the plan
 * matches the one found at commit. The header must equal what the note holds, as its hash becomes
 * the expected revision.
 */
function plan(to: string, frontmatter: NoteFrontmatter, from = "book") {
  const bytes = new TextEncoder().encode(TYPES);
  const propertyDefinitions = {
    author: { type: "text" },
    pages: { type: "text" },
    director: { type: "text" },
  } as const;
  const { snapshot: types } = parseNoteTypeRegistryDocument(bytes);
  const snapshot = { ...types, propertyDefinitions, generation: 1, propertyGeneration: 1 };
  return planNoteTypeChange(from, to, frontmatter, { snapshot, noteRevision: revision(null, frontmatter) });
}
const HEADER = { id: "a", title: "A", type: "book", author: "Ada", pages: "" };

// The same plan is sent twice. The second time the type is film already and the old revision no
// longer fits, but all edits are found in place, so the answer is committed with changed false and
// the file keeps its bytes.
it("changes the type with the properties that come and go, once", async () => {
  const { data, text } = await open(BOOK);
  const options = { ...OPTIONS, removalPolicy: "remove-empty", initialValues: { director: "Bo" } };
  const change = plan("film", HEADER);
  expect(await data.commitNoteTypeChange("a", change, options)).toMatchObject({ status: "committed", changed: true });
  const after = (await text("A.md"))!;
  for (const line of ["type: film", "author: Ada", "director: Bo"]) expect(after).toContain(`${line}\n`);
  expect(after).not.toContain("pages");
  // The answer got lost, so the caller asks again.
  expect(await data.commitNoteTypeChange("a", change, options)).toMatchObject({ status: "committed", changed: false });
  expect(await text("A.md")).toBe(after);
});

// Both plans know neither id nor title. B.md gets its id before the commit and A.md during it; the
// check ignores such keys if the plan did not have them, so neither counts as an edit.
it("changes the type of a file that gets its id with the change, or has got one since it was planned", async () => {
  const file = BOOK.replace("id: a\ntitle: A\n", "");
  const { data, text } = await open(file, { "B.md": file });
  const { id: _, title: __, ...header } = HEADER;
  const change = plan("film", header);
  await data.ensureId("bare:B.md");
  for (const path of ["A.md", "B.md"]) {
    const result = await data.commitNoteTypeChange(`bare:${path}`, change, OPTIONS);
    expect(result).toMatchObject({ status: "committed", changed: true });
    expect(await text(path)).toMatch(/^---\nid: .*\ntype: film\n/);
  }
});

// Ids with slashes or hundreds of characters cannot serve as file names as they stand. The empty
// recovery list shows that the finished change left nothing to recover under such an id.
it.each([["zk:202401"], ["a/b"], ["../a"], ["x".repeat(252)], ["x".repeat(300)]])(
  "changes the type of a note that other programs know as %.20s",
  async (id) => {
    const { data, text } = await open(BOOK.replace("id: a", `id: ${id}`));
    const change = plan("film", { ...HEADER, id });
    expect(await data.commitNoteTypeChange(id, change, OPTIONS)).toMatchObject({ status: "committed", changed: true });
    expect(await text("A.md")).toContain("type: film\n");
    expect(await data.recoverPropertyAuditMutations()).toEqual([]);
  },
);

// Each case trips another check: an edited author changes the revision while the type is still
// book, a note that became "note" no longer has the planned old type, and a rewritten types file
// has another source revision.
it.each([
  ["note-revision", async ({ data }: TestVault) => data.update("a", { author: "Bea" })],
  [
    "note-snapshot",
    async ({ data }: TestVault) => void (await data.commitNoteTypeChange("a", plan("note", HEADER), OPTIONS)),
  ],
  [
    "definition-revision",
    async ({ fs }: TestVault) => fs.write(".quimbel/note-types.json", new TextEncoder().encode("{}")),
  ],
])("refuses a plan that is out of date: %s", async (reason, interfere) => {
  const vault = await open(BOOK);
  await interfere(vault);
  const before = await vault.text("A.md");
  expect(await vault.data.commitNoteTypeChange("a", plan("film", HEADER), OPTIONS)).toEqual({
    status: "conflict",
    reason,
  });
  expect(await vault.text("A.md")).toBe(before);
});

// The first two contradict themselves and fail before the note's turn is asked for. Canvas makes a
// well-formed plan and is turned down by the transition rules inside the turn.
it.each([
  ["invalid-plan", { ...OPTIONS, mode: "additions-only" }, "film"],
  ["invalid-plan", { ...OPTIONS, auditedProperties: { type: {} } }, "film"],
  ["forbidden-transition", OPTIONS, "canvas"],
])("rejects what no note may become: %s", async (reason, options, type) => {
  const { data, text } = await open(BOOK);
  expect(await data.commitNoteTypeChange("a", plan(type, HEADER), options)).toMatchObject({
    status: "rejected",
    reason,
  });
  expect(await text("A.md")).toBe(BOOK);
});

it("says when a change stopped halfway, and the next start finishes it", async () => {
  const { data, fs } = await open(BOOK);
  let isWritten = false;
  // Deletes in the state folder fail only after the note's file was renamed into place. The new
  // type is then on disk while the journal stays, and that journal turns the error into
  // "recovery-required".
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "rename" && path.includes("A.md")) isWritten = true;
    if (isWritten && operation === "delete" && path.startsWith(".quimbel/state"))
      throw new Error("The storage failed.");
  };
  const result = await data.commitNoteTypeChange("a", plan("film", HEADER), OPTIONS);
  fs.beforeStep = null;
  expect(result).toMatchObject({ status: "recovery-required", message: "The storage failed." });
  const later = await openTestVault(fs.restart());
  opened.push(later);
  expect((await later.paths()).filter((path) => path.startsWith(".quimbel/state/property-audit/"))).toEqual([]);
});

// Here the rename itself fails, so the journal stays although the note still has its old text. The
// later edit and the new plan must not be blocked or overwritten by that leftover.
it("changes the type of a note that was edited since a change of it failed", async () => {
  const { data, fs, text } = await open(BOOK);
  vi.spyOn(console, "warn").mockImplementation(() => {});
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "rename" && path.includes("A.md")) throw new Error("The disk is full.");
  };
  const failed = await data.commitNoteTypeChange("a", plan("film", HEADER), {
    ...OPTIONS,
    initialValues: { director: "Bo" },
  });
  expect(failed).toMatchObject({ status: "recovery-required", message: "The disk is full." });
  fs.beforeStep = null;
  await data.update("a", { director: "Cy" });
  const change = plan("film", (await data.get("a"))!.frontmatter);
  expect(await data.commitNoteTypeChange("a", change, OPTIONS)).toMatchObject({ status: "committed" });
  expect(await text("A.md")).toContain("type: film");
});

it("gives a note that becomes a habit its schedule, target and status", async () => {
  const { data, text } = await open(BOOK);
  expect(await data.commitNoteTypeChange("a", plan("habit", HEADER), OPTIONS)).toMatchObject({ status: "committed" });
  expect(await text("A.md")).toMatch(/type: habit/);
  expect(data.getDerivedReadableMetaById("a")).toMatchObject({
    status: "active",
    habitSchedule: { kind: "daily", start: "2026-05-01" },
    habitTarget: { mode: "doneOnly" },
  });
});

// A status the note has would normally stay. Between task and habit it is replaced, so "done"
// becomes "active".
it("makes an active habit of a finished task", async () => {
  const header = { id: "a", title: "A", type: "task", status: "done" };
  const { data } = await open("---\nid: a\ntitle: A\ntype: task\nstatus: done\n---\n");
  const change = plan("habit", header, "task");
  expect(await data.commitNoteTypeChange("a", change, OPTIONS)).toMatchObject({ status: "committed", changed: true });
  expect(data.getDerivedReadableMetaById("a")).toMatchObject({ status: "active" });
});

it("gives a note what it lacks with one version and one write, without reading it again", async () => {
  const { data, fs, text } = await open("---\nid: a\ntitle: A\ntype: book\nauthor: Ada\n---\nText");
  const change = plan("book", { id: "a", title: "A", type: "book", author: "Ada" });
  const steps: string[] = [];
  fs.beforeStep = ({ operation, path }) => {
    const isCounted = ["read", "writeNew", "rename"].includes(operation) && !path.includes("file-references");
    // Temporary suffixes and all that follows the note's id folder are cut off, so ".A.md.tmp-1"
    // counts as ".A.md" and the list can be compared exactly.
    if (isCounted) steps.push(`${operation} ${path.replace(/\.tmp-.*|\/a\/.*/, "")}`);
  };
  const result = await data.commitNoteTypeChange("a", change, { ...OPTIONS, mode: "additions-only" });
  fs.beforeStep = null;
  expect(result).toMatchObject({ status: "committed", changedProperties: ["pages"] });
  // No journal is written in this mode, and the note is read once. A further read or write of a
  // counted kind would make this list longer.
  expect(steps).toEqual(["read A.md", "read .quimbel/note-types.json", "writeNew .quimbel/versions", "rename .A.md"]);
  const { frontmatter } = (await data.get("a"))!;
  expect(result).toMatchObject({ propertiesRevision: revision(null, frontmatter) });
  expect(await text("A.md")).toMatch(/pages:/);
});
