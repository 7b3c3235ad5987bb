/*
 * Measures how long the window is kept busy when it becomes visible again while import routines
 * watch large CSV files. The vault, the files, the routines and the property definitions are
 * written to disk before the window opens. After a pause the page is told that it was hidden and
 * shown, and the tasks traced from then on are turned into the wait of a key.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { testRoutine } from "../../ui/import/routines/test-routine";
import type { Bench } from "./bench";
import { TracedWindow } from "./vault/traced-window";

const ROUTINES = 10;
const ROWS = 9_999;
/** Nearly five megabytes for each file. */
const CELL = "x".repeat(440);
/** In milliseconds: what a key may wait. */
const LIMIT = 8;
const RUN_MS = 30_000;

/** What the window does when somebody comes back to it, and every routine looks what there is to import. */
export default async function measure(bench: Bench): Promise<void> {
  const root = await bench.folder();
  await writeSampleVault(root, { notes: 2_000, bodyLength: 500 });
  const names = Array.from({ length: ROUTINES }, (_, number) => `r${number}`);
  const rows = Array.from({ length: ROWS }, (_, number) => `C-${number},Note ${number},${number},${CELL}`);
  for (const folder of ["Lists", ".quimbel"]) await mkdir(path.join(root, folder), { recursive: true });
  for (const name of names) {
    await writeFile(path.join(root, `Lists/${name}.csv`), ["ID,Name,Amount,Text", ...rows].join("\n"));
  }
  // Each routine gets a file of its own, named after its id, so no two of them share a source.
  const routineOf = (id: string) => {
    const routine = testRoutine({ id, automation: { watchSource: true, autoApply: false } });
    return [id, { ...routine, source: { ...routine.source, assetPath: `Lists/${id}.csv`, filePerRun: false } }];
  };
  const documents = {
    "import-routines-v1": { __schema: 1, ...Object.fromEntries(names.map(routineOf)) },
    "property-defs": { customer: { type: "text", label: "customer" }, amount: { type: "number", label: "amount" } },
  };
  for (const [name, document] of Object.entries(documents)) {
    await writeFile(path.join(root, `.quimbel/${name}.json`), JSON.stringify(document));
  }
  const window = await TracedWindow.open(root, await bench.folder());
  const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  try {
    // What the start itself causes should be over before tracing begins, or it would count as work
    // of the routines.
    await sleep(RUN_MS);
    const tasks = await window.tasksDuring(async () => {
      await window.run(
        (states) => {
          for (const state of states) {
            // An own property hides the getter that documents inherit. It must be configurable,
            // since the second state defines it again.
            Object.defineProperty(document, "visibilityState", { value: state, configurable: true });
            document.dispatchEvent(new Event("visibilitychange"));
          }
        },
        ["hidden", "visible"],
      );
      await sleep(RUN_MS);
    });
    // Finds the longest task whose length keys exceed in their wait for at least a twentieth of
    // the time, here 1,500 ms, provided the longest come first. With tasks of 2,000, 400 and 100
    // ms, a limit of 2,000 gives 0 and one of 400 gives 1,600, so the wait is 400. Without tasks
    // it is 0.
    const wait = tasks.find((_, longer) => sumOver(tasks, tasks[longer]!) >= RUN_MS * 0.05) ?? 0;
    bench.row(`a key while ${ROUTINES} routines look, 19 of 20`, wait, LIMIT);
  } finally {
    await window.close();
  }
}

/** For how long a key pressed then would have to wait longer than `limit`. */
function sumOver(tasks: readonly number[], limit: number): number {
  // A key waits for the rest of the task it falls into, so a task counts with what it has beyond
  // the limit: 30 and 12 ms with a limit of 8 give 22 + 4 = 26.
  return tasks.reduce((sum, task) => sum + Math.max(0, task - limit), 0);
}
