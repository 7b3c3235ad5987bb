/*
 * Measures three parts of importing: planning against vaults of different sizes, applying a plan
 * to notes on disk, and counting what a lower limit would prune from property histories.
 * `openVault` serves them all: it sets up a data layer with one import routine and returns
 * functions that plan and apply with it. The planning vaults hold their notes in the index alone,
 * while the other two work on real files behind the desktop file system. Results are checked for
 * their counts before the rows that rest on them are written, and each data layer is shut down
 * after use.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { MemoryVaultFs } from "../../shared/fs/memory-vault-fs";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import type { IVaultFs } from "../../shared/fs/types";
import type { ImportPreviewV1 } from "../../ui/import/preview/contracts";
import { planImportRoutinePreview } from "../../ui/import/preview/plan-preview";
import type { ImportSource } from "../../ui/import/routines/routine";
import { testRoutine } from "../../ui/import/routines/test-routine";
import { readImportSource, sourceFingerprint } from "../../ui/import/tables/read-source";
import { compileImportScopeQuery } from "../../ui/import-jobs/plans/compile-scope";
import { vaultPlannerPorts } from "../../ui/import-jobs/plans/planner-ports";
import { PROPERTY_AUDIT_FOLDER, propertyAuditPath } from "../../ui/records/audit/limits";
import { serializePropertyAuditRecord, validatePropertyAuditRecord } from "../../ui/records/audit/record";
import type { PropertyAuditRecord } from "../../ui/records/audit/types";
import { createDataLayerInternals } from "../../ui/vault/data-layer/data-layer";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import { VersionHistory } from "../../ui/vault/history/version-history";
import { buildNoteMeta } from "../../ui/vault/index/build-records";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";

const ROWS = 9999;
const FEW_NOTES = 1000;
const MANY_NOTES = 50_000;
const UPDATES = 1000;
const LEDGERS = 10_000;
const CHANGES = 5;

/** Only the first of them are customers of the file, so that its rows always come to the same. */
const headerOf = (number: number) => ({
  id: `n${number}`,
  title: `Note ${number}`,
  customer: `${number < FEW_NOTES ? "C" : "D"}-${number}`,
  amount: 1,
});
/**
 * The amount is 1 here and 2 in the rows of the import, which gives each note a value to change. A
 * heading-like header with the same customer number ties note and row together.
 */
const textOf = (number: number) =>
  `---\nid: n${number}\ntitle: Note ${number}\ncustomer: C-${number}\namount: 1\n---\n\nA short text.\n`;

/** Planning an import among few notes and many, and applying one against plain writes of as many files. */
export default async function measure(bench: Bench): Promise<void> {
  const few = await openVault(new MemoryVaultFs(), FEW_NOTES);
  const many = await openVault(new MemoryVaultFs(), MANY_NOTES);
  // Both vaults plan the same 9,999 rows, so a ratio near 1 means that the number of notes hardly
  // matters.
  const onMany = await bench.median(() => many.plan(ROWS), 3);
  bench.row(
    `a plan of ${ROWS} rows, ${MANY_NOTES} notes : ${FEW_NOTES}`,
    onMany,
    await bench.median(() => few.plan(ROWS), 3),
  );
  await few.data.shutdown();
  await many.data.shutdown();

  // The reference writes go through this same file system, so the cost of the bridge is on both
  // sides.
  const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(await bench.folder()), "bench"));
  const writeAll = async (folder: string) => {
    const begin = performance.now();
    for (let number = 0; number < UPDATES; number += 1) {
      await fs.write(`${folder}/${number}.md`, new TextEncoder().encode(textOf(number)));
    }
    return performance.now() - begin;
  };
  // The notes have to be on disk before the vault opens, because `openVault` is given no count
  // here and adds none to the index itself.
  await writeAll("Notes");
  const vault = await openVault(fs);
  const preview = await vault.plan(UPDATES);
  // The plan is ready by now, so the clock covers applying it and nothing else.
  const start = performance.now();
  const { detail } = await vault.apply(preview);
  const ours = performance.now() - start;
  // A missing `detail` fails here too, since undefined differs from the expected count.
  if (detail?.counts.updated !== UPDATES) throw new Error(`Only ${detail?.counts.updated} notes were updated.`);
  await vault.data.shutdown();
  // The plain writes run while the arguments are evaluated, after the shutdown, and go to another
  // folder, so they create files just as the first writing did.
  bench.row(`${UPDATES} notes changed by an import`, ours, await writeAll("Copies"));
  await measureRetention(bench);
}

/** Counting what lower limits would cost, against reading the histories of all notes. */
async function measureRetention(bench: Bench): Promise<void> {
  const root = await bench.folder();
  const host = new HostVaultFs(root);
  const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(host, "bench"));
  const paths: string[] = [];
  await mkdir(`${root}/${PROPERTY_AUDIT_FOLDER}`, { recursive: true });
  for (let number = 0; number < LEDGERS; number += 1) {
    const record = historyOf(`n${number}`);
    const path = propertyAuditPath(record.noteId);
    // Written straight to the disk, past the bridge, before the data layer is opened over the same
    // folder.
    await writeFile(`${root}/${path}`, serializePropertyAuditRecord(record));
    paths.push(path);
  }
  const { data } = await openVault(fs);
  const count = () => data.previewPropertyAuditRetention([{ property: "amount", policyId: "p1", keepLatest: 1 }]);
  // This first count is checked but not timed. Of five changes in a history the latest one stays,
  // so 10,000 histories must give 40,000 to prune.
  const { eventsToPrune } = await count();
  if (eventsToPrune !== LEDGERS * (CHANGES - 1)) throw new Error(`Only ${eventsToPrune} changes were found.`);
  const ours = await bench.median(count, 3);
  // Reads the same files through the same file system and parses them one after another, which is
  // the least that a look at all histories could be compared with.
  const reference = await bench.median(async () => {
    for (const path of paths) JSON.parse(new TextDecoder().decode(await fs.read(path)));
  }, 3);
  bench.row(`a look at ${LEDGERS} histories of properties`, ours, reference);
  await data.shutdown();
}

/**
 * A history of one property whose values run from 0 to 4, a day apart and oldest first. The policy
 * id is the one that the retention count asks for; with another one the expected number would no
 * longer follow from these events.
 */
function historyOf(noteId: string): PropertyAuditRecord {
  const timestamp = (day: number) => new Date(Date.UTC(2026, 0, 1 + day)).toISOString();
  const events = Array.from({ length: CHANGES }, (_, day) => ({
    ...{ id: `${noteId}-${day}`, value: day, timestamp: timestamp(day), actor: "local-user" },
    ...{ origin: "tabular-import", policyId: "p1", routineId: "r1", runId: `run-${day}`, sourceLabel: "file.csv" },
  }));
  const properties = { amount: { baseline: { value: null, capturedAt: timestamp(0) }, events } };
  return validatePropertyAuditRecord({ version: 1, noteId, properties }, noteId, true);
}

async function openVault(fs: IVaultFs, noteCount = 0) {
  const data = createDataLayerInternals({
    fs,
    index: createVaultIndex(),
    history: new VersionHistory(fs),
    loadImportScopes: async () => compileImportScopeQuery,
  });
  await data.init();
  // These notes have no files in `fs`. That is enough for planning, but a vault that is to be
  // changed needs its notes written beforehand.
  for (let number = 0; number < noteCount; number += 1) {
    data.index.upsertNoteMeta(buildNoteMeta(headerOf(number), `${number}.md`, "Notes", number, ""));
  }
  await data.registerPropertyDefs({ customer: { type: "text" }, amount: { type: "number" } });
  // Takes the identity and version fields off the sample routine, as the data layer is handed the
  // input for a new one. Plans then use the id of the routine it returns.
  const { id: _, version: _version, revision: _revision, ...input } = testRoutine();
  const routine = await data.createImportRoutine(input);
  // The table is built anew whenever a source is read, so its making is part of a timed plan,
  // equally in small and large vaults. Customers run from C-0 upwards without gaps, which is how
  // they meet the notes of the same number.
  const read = (rows: number) => {
    const lines = Array.from({ length: rows }, (_row, number) => `C-${number},Note ${number},2`);
    const bytes = new TextEncoder().encode(["ID,Name,Amount", ...lines].join("\n"));
    return (source: ImportSource) =>
      readImportSource(source, { read: async () => bytes, fingerprint: sourceFingerprint });
  };
  return {
    data,
    plan(rows: number) {
      const readSource = async (source: ImportSource) => ({ ...(await read(rows)(source)), label: "file.csv" });
      return planImportRoutinePreview(
        routine.id,
        vaultPlannerPorts(data, { readSource }, new AbortController().signal),
      );
    },
    // Accepts the very preview it is given and hands back that preview's own source as the current
    // one, so the file counts as unchanged between planning and applying.
    apply: (preview: ImportPreviewV1) =>
      data.applyImportPreview(
        {
          preview,
          acceptedPreviewId: preview.token.id,
          runId: "run-1",
          execution: { mode: "manual", confirmed: true },
        },
        { source: { readCurrentSource: async () => preview.source } },
      ),
  };
}
