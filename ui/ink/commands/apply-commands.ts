/*
 * Runs a batch of commands against one sheet and returns the new sheet with the change that undoes
 * or repeats the batch. Each command works on a draft of the sheet that the one before it left,
 * and the same clean-up steps follow its handler. The change is then computed once, between the
 * first sheet and the last. The input is never written to, so a throw at any point leaves nothing
 * half done.
 */
import { jsonEqual } from "../../../shared/json/values";
import { InkCommandError } from "../../records/ink/errors";
import { inkEncodedSize } from "../../records/ink/ink-document";
import { findInkAncestor, inkRecord, inkTableIds } from "../../records/ink/sheet-versions";
import type { InkSheet } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import { diffInkSheets } from "../changes/changes";
import type { InkCommand, InkEditResult } from "../contracts/command";
import { layoutInkSheet } from "../layout/layout-cache";
import { InkCommandContext, type InkCommandHandlers } from "./context";
import { pageCommands } from "./page-commands";
import { paragraphCommands } from "./paragraph-commands";
import { canonicaliseFlow, reanchorOrphanFigures, reframeStrokes } from "./pipeline";
import { rowCommands } from "./row-commands";
import { strokeCommands } from "./stroke-commands";

const MAX_BATCH = 256;

const HANDLERS: InkCommandHandlers = { ...strokeCommands, ...paragraphCommands, ...rowCommands, ...pageCommands };

/** Applies commands as one edit: all of them or none. A refusal throws, and the sheet stays as it was. */
export function applyInkCommands(
  sheet: InkSheet,
  options: {
    /** The very sheet against which the commands were planned. */
    readonly expected: InkSheet;
    readonly actions: readonly InkCommand[];
    readonly wrapWidth?: number | undefined;
  },
): InkEditResult {
  const { expected, actions, wrapWidth } = options;
  // Compares identity, not content: an equal copy of the planned sheet is refused as well.
  if (validateInkSheet(sheet) !== expected) {
    throw new InkCommandError("Command input revision is stale", "stale-proof");
  }
  if (!Array.isArray(actions) || actions.length > MAX_BATCH) {
    throw new InkCommandError("Command batch exceeds its bound");
  }
  let present = sheet;
  // Once set by one command, a flag holds for the whole batch and makes the guards take in all
  // items or all figures.
  const scope = { allItems: false, allFigures: false };
  for (const action of actions as readonly InkCommand[]) {
    const result = runCommand(present, action, wrapWidth);
    if (result.sheet === present) continue;
    present = result.sheet;
    if (result.movesInk) scope.allItems = true;
    if (action.kind === "rekey" && action.scope.kind === "figures") scope.allFigures = true;
  }
  const change = diffInkSheets(sheet, present, scope);
  // Commands that cancel each other out end here, and the caller gets the very sheet that it
  // passed in.
  if (!change) return { sheet, change: null };
  // Each command was checked against its own input only. One could remove a stroke and the next
  // add a different one under the same id, which shows only against the first sheet. A single
  // command needs no second look.
  if (actions.length > 1) checkInkEditResult(present, sheet);
  // A flow that can't be laid out must not come to be. Whoever shows the sheet needs its layout anyway.
  layoutInkSheet(present, wrapWidth);
  inkEncodedSize(present);
  return { sheet: present, change };
}

function runCommand(
  sheet: InkSheet,
  action: InkCommand,
  wrapWidth: number | undefined,
): { readonly sheet: InkSheet; readonly movesInk: boolean } {
  const context = new InkCommandContext(sheet, wrapWidth);
  // Asks for an own key, so that a kind such as "toString" doesn't find an inherited function.
  if (!Object.hasOwn(HANDLERS, action.kind)) throw new InkCommandError("Unknown ink command");
  // Each handler takes the commands of its own kind.
  const handle = HANDLERS[action.kind] as (context: InkCommandContext, command: InkCommand) => void;
  handle(context, action);
  // These steps work on what the handler wrote and may write more, so touched is read only after
  // them.
  canonicaliseFlow(context);
  const isReanchored = reanchorOrphanFigures(context);
  const isReframed = reframeStrokes(context);
  const { touched } = context.draft;
  // Returning the same object tells the caller that nothing happened.
  if (touched.size === 0) return { sheet, movesInk: false };
  const result = validateInkSheet(context.draft.sheet);
  checkInkEditResult(result, sheet);
  // With 12 rows before, there must be 12 after: the writing takes the place of the blank row and
  // may not wrap into another.
  if (
    action.kind === "writeBlankRow" &&
    layoutInkSheet(result, context.wrapWidth).rowCount !== context.beforeLayout.rowCount
  ) {
    throw new InkCommandError("Writing must consume exactly one blank row without overflow");
  }
  return { sheet: result, movesInk: isReanchored || isReframed };
}

/** Refuses an edit that altered captured ink or a style in place: others rely on both never changing. */
export function checkInkEditResult(result: InkSheet, input: InkSheet): void {
  if (result === input) return;
  if (result.id !== input.id) throw new InkCommandError("An ink edit must keep the sheet identity");
  const touched = findInkAncestor(result, (ancestor) => ancestor === input)?.touched;
  for (const table of ["strokes", "styles"] as const) {
    const [before, after] = [input[table], result[table]];
    if (before === after) continue;
    for (const id of touched ? (touched.get(table) ?? []) : inkTableIds(before)) {
      const [old, now] = [inkRecord<object>(before, id), inkRecord<object>(after, id)];
      // Adding or removing a record is fine. Only an id present on both sides with different
      // contents is refused.
      if (old && now && old !== now && !jsonEqual(old, now)) {
        throw new InkCommandError("Captured ink and its styles never change");
      }
    }
  }
}
