// @vitest-environment happy-dom
import type { EditorView } from "@codemirror/view";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { folderOf } from "../../shared/fs/paths";
import { editorSourceNoteId, editorVault } from "../editor/kit/state-values";
import { openMarkedEditor } from "../editor/kit/test-editor";
import { noteText, openTestVault, type TestVault } from "../vault/data-layer/test-vault";
import { convertLinesToTasks } from "./lines-to-tasks";
import { mergeNotes } from "./merge-notes";

const PLAN = noteText("plan", "Plan", "moved");
/**
 * Work already has a note of the same title, so moving “plan” there clashes, and Links.md holds a
 * link that the actions have to keep right.
 */
const CLASH = { "Plan.md": PLAN, "Links.md": "[[Plan]]", "Work/Plan.md": noteText("old", "Plan", "was there") };

interface Action {
  readonly files: Readonly<Record<string, string>>;
  readonly prepare?: (vault: TestVault) => Promise<unknown>;
  /** False, or a failure, where the person is told that it didn't work. */
  readonly run: (vault: TestVault) => Promise<boolean>;
  /** Whether a failure leaves everything as it was. */
  readonly isAllOrNothing?: boolean;
}

/**
 * The move answers with a list, and only an empty one counts as done. Otherwise the action is run
 * a second time.
 */
const move =
  (onConflict: "replace" | "keep-both"): Action["run"] =>
  async ({ data }) =>
    (await data.moveFiles(["plan"], "Work", { onConflict })).length === 0;

/**
 * An empty trash counts as done, since a first try may have brought the entry back before it
 * failed.
 */
const restore: Action["run"] = async ({ data }) => {
  const [entry] = await data.listTrash();
  if (entry) await data.restoreTrashEntry(entry);
  return true;
};

/**
 * Once the source is gone there is nothing left to merge, so a second try after a late failure
 * does nothing here.
 */
const merge: Action["run"] = async ({ data }) => {
  if (data.getFile("plan")) await mergeNotes({ data, sourceId: "plan", targetId: "old" });
  return true;
};

const LINES = "- Call Ann\n- Write Bob\n- See Cleo";
/**
 * Keyed by vault, so that a second try goes on in the same editor with what the first one left
 * there. A new editor would start from the untouched lines again.
 */
const editors = new WeakMap<TestVault, EditorView>();

const makeTasks: Action["run"] = async (vault) => {
  const { data } = vault;
  const view = editors.get(vault) ?? openMarkedEditor(LINES, editorSourceNoteId.of("plan"), editorVault.of(data));
  editors.set(vault, view);
  await convertLinesToTasks(data, { view, range: { from: 0, to: view.state.doc.length } });
  return true;
};

const ACTIONS: Readonly<Record<string, Action>> = {
  "replacing a note while another is moved": { files: CLASH, run: move("replace"), isAllOrNothing: true },
  "moving a note beside one of its name": { files: CLASH, run: move("keep-both"), isAllOrNothing: true },
  "merging notes": { files: CLASH, run: merge },
  "making tasks of lines": { files: { "Plan.md": noteText("plan", "Plan", LINES) }, run: makeTasks },
  "bringing a note back from the trash": {
    files: { "Plan.md": PLAN, "Plan.blocks.json": '{"blocks":{}}', "Links.md": "[[Plan]]" },
    prepare: ({ data }) => data.delete_("plan"),
    run: restore,
  },
  "bringing a file back from the trash": {
    files: { "Job/list.csv": "a,b" },
    prepare: ({ data }) => data.deleteVaultFile("Job/list.csv"),
    run: restore,
  },
};

/**
 * Reads are not counted as steps and don't fail.
 */
const WRITES = /^(write|rename|delete|mkdir)/;

/** The person's files after an action of which one step failed, and which was tried again if it said so. */
async function filesAfter({ files, prepare, run }: Action, failing: number, isFolderShut = false) {
  const vault = await openTestVault({ ...files, "Next.txt": "" });
  await prepare?.(vault);
  const before = await own(vault);
  let left = failing;
  let shut: string | null = null;
  // Counts down the writes. With failing = 2 the first two leave 1 and 0, and the third reaches -1
  // and throws; later ones pass, unless the folder of the failed write is shut, which then refuses
  // each further write. With infinity the count never gets below 0, so nothing fails.
  vault.fs.beforeStep = ({ operation, path }) => {
    if (!WRITES.test(operation)) return;
    left -= 1;
    if (left === -1 && isFolderShut) shut = folderOf(path);
    if (left === -1 || folderOf(path) === shut) throw Object.assign(new Error("The disk fails"), { code: "EIO" });
  };
  // A rejection counts like the answer false: both lead to the second try, which runs without
  // faults because the hook is taken away first.
  const isDone = await run(vault).catch(() => false);
  vault.fs.beforeStep = null;
  const between = await own(vault);
  if (!isDone) await run(vault);
  // Links that could not follow do so before the next file moves.
  await vault.data.moveVaultFile("Next.txt", "Other");
  const after = await own(vault);
  await vault.data.shutdown();
  return { before, between, after, isDone, hasFailed: left < 0 };
}

/**
 * Compares only what belongs to the person: the application's own folder and temporary files are
 * left out, and the lines with ids and times are cut, so that separate runs can be equal.
 */
async function own({ paths, text }: TestVault): Promise<Record<string, string>> {
  const shown = (await paths()).filter((path) => !/^\.quimbel\/|\.tmp-/.test(path));
  const texts = shown.map(async (path) => [path, (await text(path))!.replace(/^(id|updated|created): .*\n/gm, "")]);
  return Object.fromEntries(await Promise.all(texts));
}

beforeEach(() => void vi.spyOn(console, "warn").mockReturnValue());
afterEach(() => void vi.restoreAllMocks());

/**
 * Each action appears twice, once with a single failing write and once with a folder that stays
 * shut from that write on.
 */
const CASES = Object.entries(ACTIONS).flatMap(([name, action]) => [
  [name, "a write fails", false, action] as const,
  [name, "a folder takes nothing more", true, action] as const,
]);

it.each(CASES)(
  "%s, where %s: a second try leaves what one that works does",
  async (_, _fault, isFolderShut, action) => {
    // The run without a fault sets the result that every second try has to reach.
    const { after } = await filesAfter(action, Number.POSITIVE_INFINITY);
    // Lets each write fail in turn, starting with the first. The loop ends with the first run that
    // had too few writes to reach the fault.
    for (let step = 0; ; step += 1) {
      const tried = await filesAfter(action, step, isFolderShut);
      // What was moved aside can't come back to a folder that takes nothing.
      if (!tried.isDone && action.isAllOrNothing && !isFolderShut) {
        expect(tried.between, `as write ${step} failed`).toEqual(tried.before);
      }
      expect(tried.after, `after write ${step} failed`).toEqual(after);
      if (!tried.hasFailed) return;
    }
  },
);

it.each(["replace", "keep-both"] as const)(
  "finishes a move in which the application ended, or takes it back: %s",
  async (onConflict) => {
    // Gives the only two states that are allowed later: the files before the move and those after
    // a whole one.
    const whole = await openTestVault(CLASH);
    const before = await own(whole);
    await move(onConflict)(whole);
    const after = await own(whole);
    for (let step = 1; ; step += 1) {
      // Never shut down: it is dead.
      const first = await openTestVault(CLASH);
      // Whichever comes first decides: the move ends, or the file system stops at this step. The
      // loop goes on until a move ends before its stop.
      const isDone = await Promise.race([move(onConflict)(first), first.fs.stopAt(step).then(() => false)]);
      const next = await openTestVault(first.fs.restart());
      // Records of unfinished operations lie in this folder. The files are compared only once it
      // is empty, as the newly opened vault may still be finishing the move or taking it back.
      const isLeft = async () => (await next.paths()).some((path) => path.includes("state/file-operations/"));
      await expect.poll(isLeft, { interval: 1, message: `ended before step ${step}` }).toBe(false);
      expect([before, after], `ended before step ${step}`).toContainEqual(await own(next));
      await next.data.shutdown();
      if (isDone) return;
    }
  },
);
