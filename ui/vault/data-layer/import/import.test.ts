/*
 * Runs import routines against vaults in memory, from the CSV text through the preview to the
 * written notes. Most tests open a vault, create a routine, plan a preview with `importer` and
 * apply it, then check the files, the reported outcomes or a second preview. The run id matters
 * between applies: several tests repeat one to see what a run remembers, or change it to act as
 * another run. Other tests cover the routine document, paged identity lookups and an application
 * that dies in the middle of an apply.
 */
import { afterEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import type { ImportApplyRequest } from "../../../import/apply/contracts";
import type { ImportPreviewV1 } from "../../../import/preview/contracts";
import { planImportRoutinePreview } from "../../../import/preview/plan-preview";
import { MAX_CHECKPOINTS } from "../../../import/routines/limits";
import type { ImportRoutine, ImportSource } from "../../../import/routines/routine";
import { testRoutine } from "../../../import/routines/test-routine";
import { readImportSource, sourceFingerprint } from "../../../import/tables/read-source";
import { compileImportScopeQuery } from "../../../import-jobs/plans/compile-scope";
import { vaultPlannerPorts } from "../../../import-jobs/plans/planner-ports";
import { noteText, openTestVault, type TestVault } from "../test-vault";

const opened: TestVault[] = [];
/**
 * Opens a vault that `afterEach` will shut down. The three properties are registered before a test
 * begins, with `customer` as text and `amount` as a number, so routines can map to them at once.
 */
const open = async (files: Record<string, string> | MemoryVaultFs, sharedFolders: readonly string[] = []) => {
  const vault = await openTestVault(files, {
    loadImportScopes: async () => compileImportScopeQuery,
    listSharedFolders: async () => sharedFolders,
    // As slow as it needs to be is too slow here.
    derivePasswordKey: async ({ salt }) => new Uint8Array(await crypto.subtle.digest("SHA-256", Uint8Array.from(salt))),
  });
  await vault.data.registerPropertyDefs({ customer: { type: "text" }, amount: { type: "number" }, stage: {} });
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  vi.restoreAllMocks();
  // `splice(0)` empties the list while handing it over, so a vault is shut down once and the next
  // test starts with none.
  for (const { data } of opened.splice(0)) await data.shutdown();
});

/**
 * The sample routine without its id, version and revision, which a created routine gets from the
 * vault. Tests spread it and replace only the parts they are about.
 */
const { id: _, version: _version, revision: _revision, ...input } = testRoutine();
const AUDIT = { policyId: "p1", keepLatest: 5 };
const STAGE = {
  id: "m2",
  sourceField: "Stage",
  property: "stage",
  conversion: "text",
  blank: "ignore",
  audit: AUDIT,
} as const;

/** What a person does with a file: look at the preview, then apply what it proposes. */
function importer({ data }: TestVault, csv: string) {
  // Serves the same CSV whatever source is asked for, so a test gives a routine a changed file by
  // making another importer.
  const read = (source: ImportSource) =>
    readImportSource(source, { read: async () => new TextEncoder().encode(csv), fingerprint: sourceFingerprint });
  // Some systems write names in separate letters and accents.
  const label = " Clientèle.csv".normalize("NFD");
  const readSource = async (source: ImportSource) => ({ ...(await read(source)), label });
  const plan = (routine: ImportRoutine) =>
    planImportRoutinePreview(routine.id, vaultPlannerPorts(data, { readSource }, new AbortController().signal));
  // Applies as a confirmed manual run unless `change` says otherwise. A run id such as "auto-1"
  // does not make a run automated; only `execution` does.
  const apply = (preview: ImportPreviewV1, runId = "run-1", change: Partial<ImportApplyRequest> = {}) =>
    data.applyImportPreview(
      {
        preview,
        acceptedPreviewId: preview.token.id,
        runId,
        execution: { mode: "manual", confirmed: true },
        ...change,
      },
      {
        source: {
          // The fingerprint is computed again from this importer's CSV, while the rest is taken
          // from the preview. A preview planned from other text would therefore carry another
          // fingerprint.
          readCurrentSource: async (source) => ({ ...preview.source, fingerprint: (await read(source)).fingerprint }),
        },
        automationPolicy: { authorize: async () => ({ allowed: true, code: null }) },
      },
    );
  return { plan, apply };
}

const classes = ({ rows }: ImportPreviewV1) => rows.map(({ classification }) => classification);

it("makes notes that are found by their titles, and finds them again", async () => {
  // Emma.md has no header, so only its file name can give it the title that the first row finds.
  // The second row's name has spaces around it and looks like a number, yet has to become
  // Books/1984.md. The template would have called that note "2", but the identity is the title
  // itself and wins.
  const vault = await open({ "Books/Emma.md": "A file without a header" });
  const routine = await vault.data.createImportRoutine({
    ...input,
    identity: { sourceField: "Name", property: "title", type: "string" },
    create: { ...input.create, enabled: true, folder: "Books", titleTemplate: "{{ID}}" },
  });
  const { plan, apply } = importer(vault, "ID,Name,Amount\n1,Emma,2\n2, 1984 ,3\n");
  const preview = await plan(routine);
  expect(preview.rows.map(({ classification }) => classification)).toEqual(["update", "create"]);
  expect((await apply(preview)).status).toBe("applied");
  expect(await vault.text("Books/1984.md")).toContain("amount: 3");
  expect((await plan(routine)).rows.map(({ classification }) => classification)).toEqual(["unchanged", "unchanged"]);
});

it("says that nothing fills a property that is called as a note's text is handed over", async () => {
  const vault = await open({});
  await vault.data.registerPropertyDefs({ content: {} });
  // Here `content` is a registered property, but it shares its name with the field for a note's
  // text. The mapping has to be refused in the preview, before a value could land in the body.
  const mappings = [{ ...STAGE, sourceField: "Text", property: "content" }];
  const create = { ...input.create, enabled: true };
  const routine = await vault.data.createImportRoutine({ ...input, mappings, create });
  expect(classes(await importer(vault, "ID,Name,Text\nA-1,Ada,Words\n").plan(routine))).toEqual(["protected-mapping"]);
});

it("finds the notes in which other programs have written numbers in place of texts", async () => {
  const vault = await open({
    "Emma.md": "---\ncustomer: 0141439518\n---\n",
    "Dune.md": "---\ncustomer: 080442957X\n---\n",
    "Lost.md": noteText("l", "Lost", "", "customer: 9780141439518\nprivate: true\n"),
    "Seven.md": "---\ncustomer: 7\n---\n",
  });
  // The first two rows match numbers written without quotes, leading zero and final X included.
  // The third belongs to a private note and is only reported. "7" and "007" are different texts,
  // but count as duplicates of each other here, where a note holds the bare number 7. "1e3" finds
  // no note and would make one.
  const rows = ["0141439518", "080442957X", "9780141439518", "7", "007", "1e3"].map((isbn) => `${isbn},x,1`);
  const { plan } = importer(vault, `ID,Name,Amount\n${rows.join("\n")}\n`);
  expect(classes(await plan(await vault.data.createImportRoutine(input)))).toEqual([
    ...["update", "update", "out-of-scope-match", "source-duplicate", "source-duplicate", "create"],
  ]);
});

it("makes no second note of one that has become private", async () => {
  const vault = await open({ "Ada.md": noteText("a", "Ada", "", "customer: A-1\nprivate: true\n") });
  const { plan } = importer(vault, "ID,Name,Amount\nA-1,Ada,2\nA-2,Max,2\n");
  const { rows } = await plan(await vault.data.createImportRoutine(input));
  // The match with the private note is kept as a conflict. Were it simply left out, the row for
  // A-1 would look new and be created a second time.
  expect(rows.map(({ classification, conflicts }) => [classification, conflicts.length])).toEqual([
    ["out-of-scope-match", 1],
    ["create", 0],
  ]);
});

it("updates and creates notes, and finds them all as they should be the next time", async () => {
  const vault = await open({
    "Ada.md": noteText("a", "Ada", "Hers", 'customer: "001"\namount: 1\n'),
    "Max.md": "---\ncustomer: A-2 # mine\n---\nHis",
    "Other.md": noteText("o", "Other", "x"),
  });
  const { data, text, versions } = vault;
  // The scope depends on the time of the file, which the import itself changes. The updated notes
  // must still count as inside it, so no operation below may say that its note will leave.
  const query = { query: "type:note where:\"prop('fileModified') > 0\"" };
  const routine = await data.createImportRoutine({ ...input, query, mappings: [...input.mappings, STAGE] });
  // Each row has its own difficulty: "yes" and " 007" must stay texts, Max's value holds a line
  // break and a "#", the title "New/er" contains a slash, and "1.234,56" is no number for
  // `amount`. Only three of the five rows can be applied.
  const csv =
    'ID,Name,Amount,Stage\n001,Ada,2,"yes"\nA-2,Max,3,"line\r\nbreak: #x "\nA-3,New/er,4,\nA-4,Eve,5, 007\nA-5,Bad,"1.234,56",\n';
  const { plan, apply } = importer(vault, csv);
  const preview = await plan(routine);
  expect(classes(preview)).toEqual(["update", "update", "diagnostic", "create", "conversion-error"]);
  const leaving = preview.operations.filter((operation) => operation.kind === "update" && operation.willLeaveScope);
  expect(leaving).toEqual([]);
  const other = await text("Other.md");
  const heard = vi.fn();
  data.onVaultChange(heard);
  const { status, detail } = await apply(preview);
  expect(status).toBe("applied");
  expect(detail?.statuses.map(({ outcome, label }) => [outcome, label])).toEqual([
    ["updated", "Ada"],
    ["updated", "Max"],
    ["created", "Eve"],
  ]);
  expect(await text("Other.md")).toBe(other);
  expect(await text("Ada.md")).toMatch(/customer: "001"\namount: 2\nstage: yes\n---\nHers/);
  // Max.md began without an id and gets one. The YAML comment "# mine" and the body have to
  // survive the rewriting of the header.
  expect(await text("Max.md")).toMatch(/^---\nid: .*\n[\s\S]*\ncustomer: A-2 # mine\n[\s\S]*\n---\nHis$/);
  expect(await text("Customers/Eve.md")).toMatch(/customer: A-4/);
  // One earlier version is kept, the one from before the import with its amount of 1.
  expect(await versions("a")).toEqual([expect.stringContaining("amount: 1")]);
  // The file without an id tells of it by itself, all others together.
  expect(heard).toHaveBeenCalledTimes(2);

  // The same file planned again has to find its own work. A value written in one form and read
  // back in another, such as "007" turning into 7, would show up here as an update.
  const again = importer(vault, csv);
  expect(classes(await again.plan(routine))).toEqual([
    "unchanged",
    "unchanged",
    "diagnostic",
    "unchanged",
    "conversion-error",
  ]);
});

it("gives a value back that was changed by hand, and keeps both imports in the property's history", async () => {
  const vault = await open({ "Ada.md": noteText("a", "Ada", "", "customer: A-1\n") });
  const { data } = vault;
  const routine = await data.createImportRoutine({ ...input, mappings: [STAGE] });
  const { plan, apply } = importer(vault, "ID,Stage\nA-1,done\nA-2,new\n");
  const first = await plan(routine);
  // Only the update is chosen, so the note for A-2 is not made in this run and its creation stays
  // in the next preview. The operations are therefore searched by kind and not by position.
  await apply(first, "run-1", { operationIds: [first.operations.find(({ kind }) => kind === "update")!.operationId] });
  await data.update("a", { stage: "open" });
  const preview = await plan(routine);
  expect(preview.operations.find(({ kind }) => kind === "update")?.changes).toMatchObject([
    { current: "open", desired: "done" },
  ]);
  await apply(preview, "run-2");
  const { items } = await data.getPropertyAuditHistory("a", { property: "stage" });
  // The newest entry comes first. The previous value of run-2 is "done", which the first import
  // wrote, and not the "open" that was set by hand in between.
  expect(items).toMatchObject([{ runId: "run-2", previousValue: "done" }, { runId: "run-1" }, { kind: "baseline" }]);
});

it("leaves to a person what a file has brought already, until the file changes", async () => {
  const vault = await open({ "Ada.md": noteText("a", "Ada", "", "customer: A-1\namount: 1\n") });
  const { data } = vault;
  const routine = await data.createImportRoutine(input);
  const amounts = () => data.listAllMeta().map(({ title, custom }) => [title, custom?.["amount"]]);
  const change = async (amount: number) => {
    for (const { id } of data.listAllMeta()) await data.update(id, { amount });
  };
  // In the first round Ada has the amount 1 already, so nothing is attempted. In the second the
  // file says 9: one note is updated and one created, which makes 2.
  for (const [csv, runId, attempted] of [
    ["ID,Name,Amount\nA-1,Ada,1\n", "auto-1", 0],
    ["ID,Name,Amount\nA-1,Ada,9\nA-4,Eve,9\n", "auto-2", 2],
  ] as const) {
    const { plan, apply } = importer(vault, csv);
    expect((await apply(await plan(routine), runId)).detail?.counts).toMatchObject({ attempted });
    await change(5);
    // By now the notes say 5 and the file says something else, so a new preview differs from them.
    // The repeated run id still has to attempt nothing and leave the 5 in place.
    expect((await apply(await plan(routine), runId)).detail?.counts).toMatchObject({ attempted: 0 });
    expect(amounts().every(([, amount]) => amount === 5)).toBe(true);
  }
  expect(amounts()).toHaveLength(2);
});

it("leaves to a person what an automatic run has written, however many imports came after it", async () => {
  const vault = await open({ "A.md": noteText("a", "A", "", "customer: A-1\n") });
  const { data, fs, text } = vault;
  const { plan, apply } = importer(vault, "ID,Name,Amount\nA-1,A,1\n");
  const routine = await data.createImportRoutine(input);
  await apply(await plan(routine), "auto-1");
  const other = await data.createImportRoutine({ ...input, name: "Other" });
  // Fills the checkpoint folder to its limit, so that the next run has to push old files out.
  // Without this the test would show only that a fresh checkpoint is remembered.
  for (let run = 0; run < MAX_CHECKPOINTS; run += 1) fs.put(`.quimbel/state/import-runs/${run}.json`, "{}");
  await data.update("a", { amount: 2 });
  await apply(await plan(other), "run-1");
  // The path is given as an array because a plain string would be split at the dots of the file
  // name. That 0.json is gone shows that checkpoints really were removed.
  expect(fs.texts()).not.toHaveProperty([".quimbel/state/import-runs/0.json"]);

  await data.update("a", { amount: 3 });
  // The operation is counted as checkpointed and not attempted, so the 3 set by hand stays
  // although the file still says 1.
  expect((await apply(await plan(routine), "auto-1")).detail?.counts).toMatchObject({ checkpointed: 1, attempted: 0 });
  expect(await text("A.md")).toContain("amount: 3");
});

it("leaves to a person what another device has imported, and goes on from there", async () => {
  const vault = await open({ "A.md": noteText("a", "A", "", "customer: A-1\n") });
  const { data, text } = vault;
  const source = { ...input.source, assetPath: "list.csv", filePerRun: false };
  const automation = { watchSource: true, autoApply: true };
  const create = { ...input.create, enabled: false };
  const routine = await data.createImportRoutine({ ...input, source, automation, create });
  // Real automation, unlike the run ids alone. It is admitted only because `autoApply` is on and
  // `filePerRun` is off in the routine above.
  const execution = { mode: "automation", approvalId: "yes" } as const;
  const run = async (csv: string, runId: string) => {
    const { plan, apply } = importer(vault, csv);
    await apply(await plan(routine), runId, { execution });
    await data.update("a", { amount: 5 });
  };
  // Two files that differ only in the amount for A-1, which is 1 in the first and 2 in the second.
  // A-2 has no note yet and creation is off, so its row has nowhere to go at first.
  const [first, second] = [1, 2].map((amount) => `ID,Name,Amount\nA-1,A,${amount}\nA-2,B,7\n`);
  await run(first!, "auto-1");
  // What an import remembers must not change the routine. A new revision would make previews that
  // were planned before it unusable.
  expect(await data.getImportRoutine(routine.id)).toEqual(routine);

  const elsewhere = importer(vault, first!);
  // The run id is new, so no checkpoint of that run can help. The 5 set by hand stays because this
  // same file has been imported before.
  await elsewhere.apply(await elsewhere.plan(routine), "auto-2", { execution });
  expect(await text("A.md")).toContain("amount: 5");
  // A note for A-2 appears only now. The run id "auto-2" has been used already, but this row was
  // never brought into a note, so the next apply still has to write its 7.
  const id = await data.create("note", { title: "B", customer: "A-2" }, "");
  await elsewhere.apply(await elsewhere.plan(routine), "auto-2", { execution });
  expect((await data.get(id))?.frontmatter["amount"]).toBe(7);

  // Another file came in between, so that the notes have to take in the first one again.
  await run(second!, "auto-3");
  // The same CSV as at the start now overwrites the 5 with 1, because the second file was the last
  // one taken in.
  await elsewhere.apply(await elsewhere.plan(routine), "auto-4", { execution });
  expect(await text("A.md")).toContain("amount: 1");
});

it("writes nothing of a private table into notes that others see, unless a person has agreed", async () => {
  const csv = "ID,Name,Amount\nA-1,Ann,1\nA-2,Bob,2\nA-3,Cleo,3\n";
  // Pay.md is private and embeds pay.csv, which makes the table's values private too. Team is the
  // shared folder, so Ann can be read by others and Bob cannot.
  const files = {
    "pay.csv": csv,
    "Pay.md": noteText("p", "Pay", "![[pay.csv]]", "private: true\n"),
    "Team/Ann.md": noteText("a", "Ann", "", "customer: A-1\n"),
    "Own/Bob.md": noteText("b", "Bob", "", "customer: A-2\n"),
  };
  const vault = await open(files, ["Team"]);
  const { data, text } = vault;
  const source = { ...input.source, assetPath: "pay.csv", filePerRun: false };
  const automation = { watchSource: true, autoApply: true };
  const create = { ...input.create, folder: "Team" };
  const routine = await data.createImportRoutine({ ...input, source, automation, create });
  const { plan, apply } = importer(vault, csv);
  // An automated run has nobody to ask. Ann's shared note is refused, Bob's own note is updated,
  // and Cleo's new note goes into Team but is marked private, which the checks below confirm.
  const alone = await apply(await plan(routine), "auto-1", { execution: { mode: "automation", approvalId: "yes" } });
  expect(alone.detail?.statuses.map(({ outcome, code }) => [outcome, code])).toEqual([
    ["denied", "private-values"],
    ["updated", null],
    ["created", null],
  ]);
  expect(await text("Team/Ann.md")).toBe(files["Team/Ann.md"]);
  expect(await text("Team/Cleo.md")).toContain("private: true");
  // The same routine as a confirmed manual run: the confirmation is the agreement that the
  // automated run lacked, so Ann now gets her amount.
  expect((await apply(await plan(routine), "run-1")).status).toBe("applied");
  expect(await text("Team/Ann.md")).toContain("amount: 1");
});

it("makes private notes of a private template", async () => {
  const vault = await open({ "T.md": noteText("t", "T", "Words", "private: true\ntemplate: true\n") });
  // The routine itself asks for no privacy. The new note can take its `private: true` only from
  // the template T.
  const create = { ...input.create, templateId: "t", bodyTemplate: "Words" };
  const { plan, apply } = importer(vault, "ID,Name,Amount\nA-1,Ann,1\n");
  await apply(await plan(await vault.data.createImportRoutine({ ...input, create })));
  expect(await vault.text("Customers/Ann.md")).toMatch(/private: true[\s\S]*Words/);
});

it("changes nothing that has changed since the preview", async () => {
  const vault = await open({
    "A.md": noteText("a", "A", "", "customer: A-1\n"),
    "B.md": noteText("b", "B", "", "customer: A-2\n"),
    "C.md": noteText("c", "C", "", "customer: A-3\n"),
  });
  const { data, text } = vault;
  const routine = await data.createImportRoutine(input);
  const { plan, apply } = importer(vault, "ID,Name,Amount\nA-1,A,1\nA-2,B,2\nA-3,C,3\nA-4,D,4\n");
  // All four operations are planned against the old state. The lines after this change each note
  // in another way, and each operation has to end in its own result without stopping the others.
  const preview = await plan(routine);
  await data.update("a", { stage: "mine" });
  // What is typed is no property.
  await data.update("b", {}, "Typed");
  await data.delete_("c");
  // This note takes the customer A-4 after the preview planned to create it. Creating it now would
  // leave two notes with one identity.
  await data.create("note", { title: "Faster", customer: "A-4" }, "");
  const { detail } = await apply(preview);
  expect(detail?.statuses.map(({ outcome, code }) => [outcome, code])).toEqual([
    ["stale", "properties-revision-stale"],
    ["updated", null],
    ["missing", "note-missing"],
    ["identity-conflict", "identity-already-exists"],
  ]);
  expect(await text("A.md")).not.toContain("amount");

  // Renaming raises the routine's revision. Unlike the changes above, this fails in preflight, so
  // the preview is refused whole instead of row by row.
  await data.updateImportRoutine(routine.id, routine.revision, { name: "Other" });
  expect(await apply(preview, "run-2")).toMatchObject({ status: "invalid", preflightFailure: "routine-changed" });
});

it("makes no second note, for everybody to read, of one that was locked", async () => {
  // Ada.md was locked before this vault was opened, and its header shows no customer. The row for
  // A-1 shares only the title with it, which has to be enough to hold that row back.
  const vault = await open({
    "Ada.md": "---\nid: a\ntitle: Ada\nprivate: true\nlocked: 1\nlockedKey: k\n---\nAAAA",
    "Mine.md": noteText("m", "Mine", "", "customer: A-2\n"),
    "Max.md": noteText("x", "Max", "", "customer: A-9\n"),
  });
  const { data } = vault;
  await data.setupLocker("pass");
  // Mine is locked while the locker is open, so its customer A-2 can still be told. Its row is
  // therefore reported as "locked-note" and not as "closed-note".
  await data.lockNote("m");
  const routine = await data.createImportRoutine(input);
  const { plan, apply } = importer(vault, "ID,Name,Amount\nA-1,Ada,1\nA-2,Bob,2\nA-3,Eve,3\n");
  const codes = async (runId: string) =>
    (await apply(await plan(routine), runId)).detail?.statuses.map(({ code }) => code);
  expect(await codes("run-1")).toEqual(["closed-note", "locked-note", null]);

  // Nobody can tell who that is before the notes are opened again.
  await data.moveFile("m", "Customers");
  await data.delete_(data.listFiles().find(({ title }) => title === "Eve")!.id);
  // With all notes closed, any of them might be the one a row means. Even Eve, whose note was just
  // deleted and could be created before, now has to wait.
  data.lockAllNotes();
  expect(await codes("run-2")).toEqual(["closed-note", "closed-note", "closed-note"]);
  await data.unlockLocker("pass");
  expect(await codes("run-3")).toEqual(["closed-note", "locked-note", null]);
  // After three runs there is one note for Eve and the moved one, and none for Ada or Bob.
  expect((await vault.paths()).filter((path) => path.startsWith("Customers/"))).toEqual([
    "Customers/Eve.md",
    "Customers/Mine.md",
  ]);
});

it("makes each note once, wherever the application dies", async () => {
  // The last two rows share the name "Two", so the kills also fall between notes that compete for
  // one file name.
  const csv = "ID,Name,Amount,Stage\nA-1,One,1,x\nA-2,Two,2,x\nA-3,Two,3,x\n";
  const create = async (vault: TestVault) => {
    const known = (await vault.data.listImportRoutines())[0];
    return known ?? vault.data.createImportRoutine({ ...input, mappings: [...input.mappings, STAGE] });
  };
  const before = await open({ "A.md": noteText("a", "A", "", "customer: A-1\n") });
  await create(before);
  // Taken after the routine exists, so each round starts from the same files and the same routine.
  const files = before.fs.texts();
  const counts = new Set<number>();
  // Each round lets the file system stop three steps later than the one before. The loop ends with
  // the first round in which the apply finishes before the stop is reached.
  for (let step = 1; ; step += 3) {
    const fs = new MemoryVaultFs(files);
    // Never shut down: it is dead.
    const vault = await openTestVault(fs, { loadImportScopes: async () => compileImportScopeQuery });
    const { plan, apply } = importer(vault, csv);
    const preview = await plan(await create(vault));
    const applied = apply(preview);
    // The steps are counted from where planning ended, so the stop falls into the apply and not
    // into opening the vault.
    const isDone = await Promise.race([applied.then(() => true), fs.stopAt(fs.steps + step).then(() => false)]);
    const later = await open(fs.restart());
    const next = importer(later, csv);
    const rest = await next.plan(await create(later));
    // Records how much work was left after the kill: 3 operations if nothing was written, 0 if all
    // was.
    counts.add(rest.operations.length);
    await next.apply(rest, "run-2");
    const notes = later.data.listAllMeta().filter(({ custom }) => custom?.["customer"] !== undefined);
    expect(notes.map(({ custom }) => custom!["customer"]).sort(), `killed at step ${step}`).toEqual([
      "A-1",
      "A-2",
      "A-3",
    ]);
    expect(classes(await next.plan(await create(later)))).toEqual(["unchanged", "unchanged", "unchanged"]);
    for (const { id } of notes) {
      const { items } = await later.data.getPropertyAuditHistory(id, { property: "stage" });
      // A note may be written just before the kill and its history just after. One event for each
      // note shows that the second run neither lost the entry nor added another.
      expect(
        items.filter(({ kind }) => kind === "event"),
        `killed at step ${step}`,
      ).toHaveLength(1);
    }
    if (isDone) break;
  }
  // It also died between one note and the next.
  expect(counts.size).toBeGreaterThan(2);
});

it("keeps routines against each other, and tells who comes too late", async () => {
  const { data, text } = await open({});
  const routine = await data.createImportRoutine(input);
  // Both calls start before either has written the document. If they worked from the same old
  // text, one routine would be lost and the count below would be 2 and not 3.
  const [second] = await Promise.all([
    data.createImportRoutine({ ...input, name: "B" }),
    data.createImportRoutine(input),
  ]);
  expect(await data.listImportRoutines()).toHaveLength(3);
  const renamed = await data.updateImportRoutine(routine.id, routine.revision, { name: "A" });
  // The deletion still carries the revision from before the renaming. The error brings the current
  // routine along, so a caller can show what has changed.
  await expect(data.deleteImportRoutine(routine.id, routine.revision)).rejects.toMatchObject({
    code: "import-routine-stale",
    current: renamed,
  });
  const exported = await data.exportImportRoutine(second.id);
  // The exported text keeps the routine's identity, so it is refused while that routine exists.
  // Once it is deleted, the same text brings back an equal one.
  await expect(data.importImportRoutine(exported)).rejects.toMatchObject({ code: "import-routine-exists" });
  await data.deleteImportRoutine(second.id, second.revision);
  expect(await data.importImportRoutine(exported)).toEqual(second);

  const hint = { version: 1, deviceId: "d", label: "Desk", updatedAt: "2026-01-01" } as const;
  await data.setImportRoutineRunnerHint(routine.id, hint);
  expect((await data.readImportRoutineRunnerHints()).get(routine.id)?.label).toBe("Desk");
  await expect(data.setImportRoutineRunnerHint("none", hint)).rejects.toThrow("invalid");
  expect(JSON.parse((await text(".quimbel/import-routines-v1.json"))!)).toMatchObject({ __schema: 1 });
});

it("leaves a document of a later version alone", async () => {
  const path = ".quimbel/import-routines-v1.json";
  // The vault writes schema 1, as the test above shows, so 2 stands for a later version. Creating
  // a routine would rewrite the document and lose what the later version put there.
  const { data, text } = await open({ [path]: '{"__schema":2}' });
  await expect(data.createImportRoutine(input)).rejects.toMatchObject({ code: "import-routine-document-future" });
  expect(await text(path)).toBe('{"__schema":2}');
});

it("looks notes up in pages, until one of them changes", async () => {
  const notes = { "A.md": noteText("a", "A", "", "n: 1\n"), "B.md": noteText("b", "B", "", "n: 2\n"), "x.csv": "" };
  const { data, fs } = await open(notes);
  // The values are given as 2, 1, 3 but come back sorted. With two to a page, 1 and 2 fill the
  // first page and 3 is left for the second.
  const request = {
    identity: { property: "n", type: "number" },
    values: [2, 1, 3],
    query: { query: 'path:""' },
    pageSize: 2,
    dateContext: null,
  } as const;
  const { firstPage, loadAfter } = await data.createImportIdentityLookupSession(request);
  expect(firstPage.rows.map(({ value, classification }) => [value, classification])).toEqual([
    [1, "unique-in-scope"],
    [2, "unique-in-scope"],
  ]);
  // Neither a changed CSV file nor new text in a note touches a property, so the open lookup has
  // to survive both. `_catchUpVault` lets the vault notice the file that was changed behind its
  // back.
  fs.put("x.csv", "1");
  await data._catchUpVault();
  await data.update("a", {}, "Typed");
  const last = await loadAfter(firstPage.cursor!);
  expect(last).toMatchObject({ rows: [{ value: 3, classification: "no-admitted-match" }], cursor: null });
  // The cursor has been used for the last page already, and it is accepted once only.
  await expect(loadAfter(firstPage.cursor!)).rejects.toMatchObject({ code: "cursor-invalid" });

  const second = await data.createImportIdentityLookupSession(request);
  // The lookup is about `n`, but a change to another property is enough to end it, since the query
  // could depend on any of them.
  await data.update("a", { stage: "x" });
  await expect(second.loadAfter(second.firstPage.cursor!)).rejects.toMatchObject({ code: "lookup-stale" });
  // Each query fails for its own reason: a bare word needs the notes' text, the second range ends
  // before it begins, and the third starts with a space.
  for (const [query, code] of [
    ["words", "query-requires-content"],
    ["occurs:2026-02-01..2026-01-01", "invalid-query"],
    [" type:note", "invalid-input"],
  ]) {
    const asked = data.createImportIdentityLookupSession({ ...request, query: { query: query! } });
    await expect(asked).rejects.toMatchObject({ code });
  }
});
