/*
 * Turns commands, key presses, finished strokes and tool gestures into edits of an ink sheet, and
 * holds the tool, pen, selection and preview that go with them. Most edits take one path: `edit`
 * settles what is being written, reads the desk afresh, lets a planner make a list of actions, and
 * `apply` hands these to the session and drops strokes from the selection that are gone. Undo and
 * redo make no plan and step the session directly. Sheets are compared by identity, both for the
 * cached selection summary and for knowing whether a loop selection belongs to the present sheet,
 * so a changed sheet has to be a new object.
 */
import { failureMessage } from "../../../shared/error-message";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkLink, InkPage, InkSheet } from "../../records/ink/types";
import type {
  InkEditCommandName,
  InkEditController,
  InkEditControllerOptions,
  InkEditState,
  InkGesturePreview,
  InkPenSettings,
  InkSelectionSummary,
} from "../contracts/edit-controller";
import type { InkLayout } from "../contracts/layout";
import type { InkCompletedStroke, InkInputSession, InkToolGesture, InkToolGestureStart } from "../contracts/pen-input";
import type { InkInputToken } from "../contracts/session";
import type { InkDrawingToolName, InkToolName } from "../contracts/tools";
import { layoutInkSheet } from "../layout/layout-cache";
import { planInkLink } from "../links/plan-link";
import { orderedBookmarks, planAddBookmark, planMoveBookmark, planRenameBookmark } from "../planners/bookmark-planners";
import { planContinueLine, planJoinRow, planSplitParagraph, planStartRow } from "../planners/paragraph-planners";
import { type InkEditPlan, planned } from "../planners/plan";
import { planEraseStrokes, planMakeDrawing, planMakeWriting } from "../planners/stroke-planners";
import { planEnsureStyle, planPaletteColor } from "../planners/style-planners";
import { planJoinWords, planSplitWord } from "../planners/word-planners";
import { chooseInLoop } from "../selection/hit-tests";
import { detectLassoLoop } from "../selection/lasso-loop";
import { EMPTY_INK_SELECTION, summarizeInkSelection } from "../selection/selection-summary";
import { commandForKey, toolForKey } from "./keyboard";
import { keepPen, readPen } from "./pen-memory";
import { createToolGesture } from "./tool-gestures";
import { HIGHLIGHTER_PALETTE, INK_EDIT_COMMANDS, PEN_PALETTE, styleLookOf } from "./tools";

export function createInkEditController(options: InkEditControllerOptions): InkEditController {
  return new EditController(options);
}

/** What is edited, at one moment. */
interface Desk {
  readonly session: InkInputSession;
  readonly sheet: InkSheet;
  /**
   * Belongs to exactly this `sheet`, so that ids found in the one can be looked up in the other.
   */
  readonly layout: InkLayout;
}

/** A selection that a drawn loop made, so that undo and redo can take it away and bring it back. */
interface LoopSelection {
  /**
   * The sheet as it stood when the selection was put in place. It is matched by identity, so the
   * next edit of any kind unties the loop from undo.
   */
  readonly sheet: InkSheet;
  /**
   * The strokes that the loop enclosed, without those of the loop itself.
   */
  readonly strokeIds: readonly string[];
  readonly tool: InkToolName;
}

class EditController implements InkEditController {
  readonly commands = INK_EDIT_COMMANDS;
  private tool: InkToolName = "write";
  private pen: InkPenSettings = readPen();
  private closeGap = false;
  /**
   * May still name strokes that the sheet has lost; `selection()` sorts them out when it is read.
   * The array is replaced and not changed in place, because the cached summary is compared by its
   * identity.
   */
  private selected: readonly string[] = [];
  private preview: InkGesturePreview | null = null;
  /** The tool that goes on once the selection is done with. */
  private returnTool: InkToolName | null = null;
  private loop: LoopSelection | null = null;
  /**
   * What the last undo took away, tied to the sheet that this undo arrived at. A redo that starts
   * from that same sheet brings it back; any other step clears it.
   */
  private undoneLoop: LoopSelection | null = null;
  /**
   * The last summary with the three things it was made from. It holds as long as all three are
   * still the same objects.
   */
  private summary: {
    readonly sheet: InkSheet;
    readonly layout: InkLayout | null;
    readonly selected: readonly string[];
    readonly value: InkSelectionSummary;
  } | null = null;
  /**
   * False while a microtask that will call `onChange` is waiting.
   */
  private isChangeTold = true;

  constructor(private readonly options: InkEditControllerOptions) {}

  /**
   * Not a pure read: it goes through `selection()`, which may drop lost strokes from `selected`
   * and fill the cache.
   */
  state(): InkEditState {
    const { tool, pen, closeGap, preview } = this;
    return { tool, ...pen, closeGap, preview, selection: this.selection() };
  }

  available(name: InkEditCommandName): boolean {
    const { options } = this;
    const session = options.getSession();
    const sheet = options.getSheet();
    if (!session || !sheet || !options.canEdit()) return false;
    const { gesture, canUndo, canRedo } = session.state();
    // A gesture in progress holds back every command, undo and redo included, so the sheet isn't
    // changed by a command under a moving pen.
    if (gesture) return false;
    const { strokeIds, wordIds, wholeWordIds, figureIds, editable } = this.selection();
    const hasSelection = strokeIds.length > 0;
    switch (name) {
      case "undo":
        return canUndo;
      case "redo":
        return canRedo;
      case "select-all":
      case "select-next":
      case "select-previous":
      case "extend-next":
      case "extend-previous":
        // Strokes in drawings count too, while stepping goes from word to word. On a sheet with
        // drawings alone `select-next` is available, yet `selectWord` finds no words and returns
        // false.
        return Object.keys(sheet.placements).length > 0;
      case "join-words":
        return wordIds.length > 1;
      case "split-word":
        // Needs a part of one word and nothing else. A word that is selected whole leaves no rest
        // to split it from.
        return wordIds.length === 1 && wholeWordIds.length === 0 && figureIds.length === 0;
      case "line-break":
      case "continue-line":
      case "remove-break":
      case "split-paragraph":
        return wordIds.length > 0;
      case "make-drawing":
        return editable && wordIds.length > 0;
      case "make-writing":
        return editable && wordIds.length === 0;
      case "link":
        // `pickLink` uses `links` without asking again, so this condition has to stay.
        return hasSelection && options.links !== undefined;
      case "open-link":
        return options.openLink !== undefined && this.selectedLinks().length > 0;
      case "remove-link":
        return this.selectedLinks().length > 0;
      case "erase-selection":
      case "clear-selection":
      case "bookmark":
        return hasSelection;
    }
  }

  /**
   * True means that the command was taken up, not that the sheet has changed: a plan without
   * actions counts as done, and `link` and `bookmark` go on after the return. The check at the
   * start is also what allows the non-null assertions further down.
   */
  run(name: InkEditCommandName): boolean {
    if (!this.available(name)) return false;
    const ids = { allocate: this.options.allocateId };
    // Reads `selected` when the edit runs, after settling, and not when the planner is chosen.
    const plan = (make: (sheet: InkSheet, layout: InkLayout, strokeIds: readonly string[]) => InkEditPlan) =>
      this.edit(({ sheet, layout }) => make(sheet, layout, this.selected));
    switch (name) {
      case "undo":
        return this.step("undo");
      case "redo":
        return this.step("redo");
      case "select-all":
        this.select(Object.keys(this.options.getSheet()!.placements), true);
        return true;
      case "clear-selection":
        this.select([]);
        return true;
      case "select-next":
        return this.selectWord(1, false);
      case "select-previous":
        return this.selectWord(-1, false);
      case "extend-next":
        return this.selectWord(1, true);
      case "extend-previous":
        return this.selectWord(-1, true);
      case "join-words":
        return plan(planJoinWords);
      case "split-word":
        return plan((sheet, layout, strokeIds) => planSplitWord(sheet, layout, strokeIds, ids));
      case "make-drawing":
        return plan((sheet, layout, strokeIds) => planMakeDrawing(sheet, layout, strokeIds, ids));
      case "make-writing":
        return plan((sheet, layout, strokeIds) => planMakeWriting(sheet, layout, strokeIds, ids));
      case "line-break":
        return plan((sheet, layout, strokeIds) => planStartRow(sheet, layout, strokeIds, ids));
      case "continue-line":
        return plan((sheet, layout, strokeIds) => planContinueLine(sheet, layout, strokeIds, ids));
      case "remove-break":
        return plan(planJoinRow);
      case "split-paragraph":
        return plan((sheet, layout, strokeIds) => planSplitParagraph(sheet, layout, strokeIds, ids));
      case "erase-selection":
        return plan((sheet, _, strokeIds) => planEraseStrokes(sheet, strokeIds, { closeGap: this.closeGap, ...ids }));
      case "open-link":
        // With several links in the selection, the first one in the sheet's table is opened.
        // `available` has made sure that there is one.
        this.options.openLink?.(this.selectedLinks()[0]!.id);
        return true;
      case "remove-link":
        // Takes away every link that touches the selection, in one edit and so with one call of
        // the session.
        return this.edit(() => planned(this.selectedLinks().map(({ id }) => ({ kind: "removeLink", id }))));
      case "link":
        void this.pickLink();
        return true;
      case "bookmark":
        void this.addBookmark();
        return true;
    }
  }

  /**
   * Counts as a command, so a writing tool gives way to `select` and comes back when the selection
   * is given up.
   */
  selectStrokes(strokeIds: readonly string[]): void {
    if (this.options.canEdit()) this.select(strokeIds, true);
  }

  setTool(tool: InkToolName): void {
    if (tool === this.tool) return;
    // Comes before the change of tool, so that what was being written is finished while its own
    // tool is still set.
    this.settle("tool");
    this.tool = tool;
    // A tool chosen on purpose outlives the selection. Without this, clearing the selection later
    // would switch back to an older tool.
    this.returnTool = null;
    if (tool !== "select") this.selected = [];
    this.options.onChange();
  }

  setPen(change: Partial<InkPenSettings>): void {
    this.pen = { ...this.pen, ...change };
    keepPen(this.pen);
    this.options.onChange();
  }

  setCloseGap(on: boolean): void {
    this.closeGap = on;
    this.options.onChange();
  }

  /**
   * Gives the style for the next stroke and adds it to the sheet if the planner finds that it is
   * needed. It throws when there is no session, because a caller can't go on without an id.
   */
  getStyleId(tool: InkDrawingToolName): string {
    const desk = this.desk();
    if (!desk) throw new Error("The page can't be written on now.");
    const ids = { allocate: this.options.allocateId };
    const plan = planEnsureStyle(desk.sheet, styleLookOf(tool, this.pen), ids);
    if (plan.status === "planned") {
      this.settle("tool");
      // Goes to the session directly and not through `apply`: the selection stays as it is and
      // `onChange` isn't called. This is the unseen edit that `step` passes over.
      desk.session.apply(desk.session.takeInput(), plan.actions, this.wrap());
    }
    return plan.styleId;
  }

  /**
   * The palette key that all selected strokes share, or null. Strokes without a palette color
   * enter the set as null, so they count as a color of their own: red and red gives red, red and a
   * custom color gives two members and thus null, and custom colors alone give a single null. An
   * empty selection gives null as well.
   */
  selectionColor(): string | null {
    const sheet = this.options.getSheet();
    const keys = new Set(
      this.selection().strokeIds.map((id) => {
        const color = sheet?.styles[sheet.placements[id]!.styleId]?.color;
        return color?.kind === "palette" ? color.key : null;
      }),
    );
    const [key = null] = keys;
    return keys.size === 1 ? key : null;
  }

  applyColor({ highlighter = false, color }: { readonly highlighter?: boolean; readonly color: string }): boolean {
    // The pen and the highlighter have separate palettes, so a key is checked against the one it
    // is meant for.
    const isKnown = (highlighter ? HIGHLIGHTER_PALETTE : PEN_PALETTE).has(color);
    if (!isKnown || !this.options.canEdit() || this.selection().strokeIds.length === 0) return false;
    const fallback = styleLookOf(highlighter ? "highlighter" : "write", this.pen);
    const choice = { base: highlighter ? "highlighter" : "pen", key: color, fallback } as const;
    return this.edit(({ sheet }) =>
      planPaletteColor(sheet, this.selected, choice, { allocate: this.options.allocateId }),
    );
  }

  setRuling(ruling: InkPage["ruling"]): boolean {
    const sheet = this.options.getSheet();
    if (!sheet || sheet.page.ruling === ruling) return false;
    // Copies the page from the desk and not from the sheet read above, since settling may have put
    // a newer sheet in place. Other page settings are kept.
    return this.edit((desk) => planned([{ kind: "setPage", page: { ...desk.sheet.page, ruling } }]));
  }

  async renameBookmark(id: string): Promise<boolean> {
    const bookmark = this.options.getSheet()?.bookmarks?.[id];
    if (!bookmark || !this.options.canEdit()) return false;
    const request = { heading: "Rename bookmark", defaultValue: bookmark.name, confirmText: "Rename" };
    const name = await this.options.askName?.(request);
    // The answer can take long, so the right to edit is asked for again. Undefined means that
    // nobody is there to ask, null that no name was given.
    if (name === undefined || name === null || !this.options.canEdit()) return false;
    return this.edit(({ sheet }) => planRenameBookmark(sheet, id, name));
  }

  moveBookmark(id: string, delta: number): boolean {
    return this.edit(({ sheet }) => planMoveBookmark(sheet, id, delta));
  }

  removeBookmark(id: string): boolean {
    // An unknown id makes an empty plan, which `apply` counts as done: the result is true although
    // nothing was removed.
    return this.edit(({ sheet }) => planned(sheet.bookmarks?.[id] ? [{ kind: "removeBookmark", id }] : []));
  }

  /**
   * True means that the key belongs to the editor, even if its command couldn't run. Backspace
   * without a selection still maps to `erase-selection`: it does nothing, keeps its default
   * action, and isn't tried as a tool shortcut.
   */
  handleKey(event: KeyboardEvent): boolean {
    const command = commandForKey(event, this.selection().strokeIds.length > 0);
    if (command) {
      const hasRun = this.run(command);
      // A browser closes its window with some of these keys, also when there is nothing to do for them here.
      if (hasRun || event.ctrlKey || event.metaKey) event.preventDefault();
      return true;
    }
    const tool = toolForKey(event);
    if (!tool) return false;
    event.preventDefault();
    this.setTool(tool);
    return true;
  }

  /**
   * Lets a loop drawn with the writing tool select what it encloses. If it does, the loop's own
   * strokes are erased and the result is true. On false the stroke stays on the page as writing.
   */
  handleStrokeComplete({ points, tool }: Pick<InkCompletedStroke, "points" | "tool">): boolean {
    const { options } = this;
    const lineHeight = options.getSheet()?.page.lineHeight;
    if (!lineHeight || !options.canEdit() || tool !== "write" || this.tool !== "write") return false;
    const loop = detectLassoLoop(points, { lineHeight });
    if (!loop) return false;
    try {
      const gestureId = options.getSession()?.state().lastGestureId;
      if (!gestureId) return false;
      // Has to come before the desk is read, because settling can replace the sheet in which the
      // loop and the writing are looked up.
      this.settle("structural");
      const desk = this.desk()!;
      // The loop is known by its gesture and not by a single stroke id, so all strokes that the
      // gesture left are found.
      const isLoop = (id: string) => desk.sheet.strokes[id]?.capture.gestureId === gestureId;
      const loopIds = Object.keys(desk.sheet.strokes).filter(isLoop);
      // The loop's own strokes are left out; otherwise it could select itself and would count as
      // enclosing something.
      const enclosed = chooseInLoop(desk.sheet, desk.layout, loop, (id) => !isLoop(id));
      if (loopIds.length === 0 || enclosed.length === 0) return false;
      const { allocateId: allocate } = options;
      // The `closeGap` setting is passed over on purpose of the selection: the loop is no text,
      // and erasing it shouldn't pull the writing together.
      const erase = planEraseStrokes(desk.sheet, loopIds, { closeGap: false, allocate });
      if (!this.apply(desk.session, desk.session.takeInput(), erase)) return false;
      this.undoneLoop = null;
      // Reads the desk once more, since erasing made a new sheet. `step` compares with that one,
      // and with the older sheet the undo wouldn't recognize the loop.
      this.holdLoop({ sheet: this.desk()!.sheet, strokeIds: enclosed, tool: "write" });
      return true;
    } catch (error) {
      options.notify(failureMessage("Ink selection failed", error));
      return false;
    }
  }

  /**
   * The gesture applies its plan with the session and token it started with, while other edits
   * take a new token each time. The sheet, selection and `closeGap` are read through functions, so
   * the gesture sees their present values.
   */
  createToolGesture(start: InkToolGestureStart): InkToolGesture | null {
    return createToolGesture(start, {
      allocate: this.options.allocateId,
      read: () => this.desk()!,
      selection: () => this.selection(),
      closeGap: () => this.closeGap,
      // Without `byCommand`, so selecting by gesture leaves the current tool in place and
      // remembers none to return to.
      select: (strokeIds) => this.select(strokeIds),
      show: (preview) => {
        this.preview = preview;
        this.changeSoon();
      },
      apply: (plan) => this.apply(start.session, start.token, plan),
    });
  }

  /**
   * Gives the summary of the selected strokes that are still placed on the sheet, from the cache
   * if sheet, layout and selection are unchanged.
   */
  private selection(): InkSelectionSummary {
    const sheet = this.options.getSheet();
    if (!sheet || this.selected.length === 0) return EMPTY_INK_SELECTION;
    const layout = this.layoutOf(sheet);
    const { summary } = this;
    if (summary?.sheet === sheet && summary.layout === layout && summary.selected === this.selected) {
      return summary.value;
    }
    // Tests before filtering, because `filter` makes a new array each time and that would
    // needlessly count as a new selection.
    if (!this.selected.every((id) => Object.hasOwn(sheet.placements, id))) {
      this.selected = this.selected.filter((id) => Object.hasOwn(sheet.placements, id));
    }
    const value = summarizeInkSelection(sheet, layout, this.selected);
    this.summary = { sheet, layout, selected: this.selected, value };
    return value;
  }

  /** The sheet as the session has it this very moment: the surface may not have drawn it yet. */
  private desk(): Desk | null {
    const session = this.options.getSession();
    if (!session) return null;
    const { sheet } = session.state();
    return { session, sheet, layout: this.layoutOf(sheet) };
  }

  private layoutOf(sheet: InkSheet): InkLayout {
    // The layout from the options fits the sheet from the options and no other. For a newer sheet
    // from the session it would lack rows or hold old ones, so that sheet is laid out here, at the
    // wrap width or else the page width.
    const layout = sheet === this.options.getSheet() ? this.options.getLayout() : null;
    return layout ?? layoutInkSheet(sheet, this.options.getWrapWidth() ?? sheet.page.width);
  }

  private wrap(): { readonly wrapWidth?: number } {
    const wrapWidth = this.options.getWrapWidth();
    // Leaves the key out when no width is known, instead of passing it with an empty value.
    return wrapWidth === null || wrapWidth === undefined ? {} : { wrapWidth };
  }

  /** What is being written takes its place in the text before anything else is done with it. */
  private settle(reason: "tool" | "structural"): void {
    const session = this.options.getSession();
    // During a gesture nothing is settled: the strokes in progress aren't finished yet.
    if (!session || session.state().gesture || !this.options.canEdit()) return;
    session.settleRun(session.takeInput(), reason, this.wrap());
  }

  private edit(plan: (desk: Desk) => InkEditPlan): boolean {
    if (!this.options.canEdit()) return false;
    try {
      // The order matters: settling may change the sheet, so the desk is read after it and the
      // plan is made from that desk. A planner that throws ends in the same notice as a failing
      // session.
      this.settle("structural");
      const desk = this.desk();
      return desk !== null && this.apply(desk.session, desk.session.takeInput(), plan(desk));
    } catch (error) {
      this.options.notify(failureMessage("Ink edit failed", error));
      return false;
    }
  }

  /**
   * Carries out a plan. A rejected one is told to the user and gives false, an empty one gives
   * true without touching the session, and an error from the session is told and gives false.
   */
  private apply(session: InkInputSession, token: InkInputToken, plan: InkEditPlan): boolean {
    if (plan.status === "rejected") {
      this.options.notify(plan.reason);
      return false;
    }
    if (plan.actions.length === 0) return true;
    let sheet: InkSheet;
    try {
      ({ sheet } = session.apply(token, plan.actions, this.wrap()));
    } catch (error) {
      this.options.notify(failureMessage("Ink edit failed", error));
      return false;
    }
    const kept = this.selected.filter((id) => Object.hasOwn(sheet.placements, id));
    // When the edit took the whole selection, it is given up through `select`, so that the earlier
    // tool comes back. Both branches call `onChange` once.
    if (kept.length === 0 && this.selected.length > 0) this.select([]);
    else {
      this.selected = kept;
      this.options.onChange();
    }
    return true;
  }

  /** A selection that is given up brings back the tool with which it was made on the way. */
  private select(strokeIds: readonly string[], byCommand = false): void {
    this.selected = strokeIds;
    if (strokeIds.length === 0 && this.returnTool) {
      this.tool = this.returnTool;
      this.returnTool = null;
    } else if (byCommand && strokeIds.length > 0 && this.tool !== "select") {
      // Noted when the tool changes to `select`, so extending the selection later doesn't
      // overwrite it. With `write` in use, select-all sets the tool to `select` and keeps `write`;
      // clearing brings `write` back.
      this.returnTool = this.tool;
      this.tool = "select";
    }
    this.options.onChange();
  }

  /**
   * Moves the selection by one word in the order of the layout's rows, or adds that word to it.
   */
  private selectWord(step: 1 | -1, isExtended: boolean): boolean {
    const desk = this.desk();
    if (!desk) return false;
    const { sheet, layout } = desk;
    const words = layout.rows.flatMap(({ itemIds }) => itemIds.filter((id) => sheet.items[id]?.kind === "word"));
    if (words.length === 0) return false;
    const { wordIds } = this.selection();
    // Going on starts from the last selected word, going back from the first, so that an extended
    // selection grows outward.
    const anchor = step > 0 ? wordIds.at(-1) : wordIds[0];
    const first = step > 0 ? 0 : words.length - 1;
    const wanted = anchor === undefined ? first : words.indexOf(anchor) + step;
    // Stays within the list at both ends. With words a, b, c and b, c selected, a step on wants
    // index 3 and gets 2, which is c; a step back wants 0, which is a. With nothing selected the
    // step lands on the first or the last word.
    const target = words[Math.min(words.length - 1, Math.max(0, wanted))]!;
    const strokes = inkSheetOrder(sheet)
      .placements(target)
      .map(({ id }) => id);
    // The set keeps a stroke from being listed twice when the word was already selected in part.
    this.select(isExtended ? [...new Set([...this.selected, ...strokes])] : strokes, true);
    return true;
  }

  /** Getting a new pen ready is an edit of the sheet, but nobody sees it: the step before or after it is meant too. */
  private step(direction: "undo" | "redo"): boolean {
    const session = this.options.getSession()!;
    const { loop, undoneLoop } = this;
    const start = session.state();
    let before = start.sheet;
    // Compared before stepping, because afterwards the session holds another sheet.
    const isLoop = loop?.sheet === before;
    const restored = undoneLoop?.sheet === before ? undoneLoop : null;
    try {
      for (;;) {
        const state = session[direction](session.takeInput());
        const canGoOn = direction === "undo" ? state.canUndo : state.canRedo;
        // Stops at a visible change, at the end of the history, or when the session didn't move.
        // Say a stroke was written, then a new style added, then a second stroke written: the
        // first undo takes back the second stroke and stops. The next one passes over the style,
        // sees no difference, and goes on to take back the first stroke.
        if (state.sheet === before || !looksSame(before, state.sheet) || !canGoOn) break;
        before = state.sheet;
      }
    } catch (error) {
      this.options.notify(failureMessage("Ink edit failed", error));
      return false;
    }
    const { sheet } = session.state();
    // The session had a step to offer but the sheet is still the same, so the step was refused and
    // the user is told why nothing moved.
    if (sheet === start.sheet && (direction === "undo" ? start.canUndo : start.canRedo)) {
      const step = direction === "undo" ? "taken back" : "done again";
      this.options.notify(`The page was changed elsewhere meanwhile, so this can't be ${step}`);
    }
    // Keeps the loop's strokes and tool but ties them to the sheet reached now, from which a redo
    // would start.
    this.undoneLoop = direction === "undo" && isLoop ? { ...loop, sheet } : null;
    if (direction === "undo" && isLoop) this.select([]);
    else if (direction === "redo" && restored) this.holdLoop({ ...restored, sheet });
    else this.options.onChange();
    return true;
  }

  /**
   * Selects the enclosed strokes and ties them to `sheet`. It doesn't use `select`, because the
   * tool to return to is the one the loop was drawn with, and on a redo another may be in use.
   */
  private holdLoop({ sheet, strokeIds, tool }: LoopSelection): void {
    const placed = strokeIds.filter((id) => Object.hasOwn(sheet.placements, id));
    if (placed.length === 0) return;
    this.tool = "select";
    this.returnTool = tool;
    this.selected = placed;
    this.loop = { sheet, strokeIds: placed, tool };
    this.options.onChange();
  }

  private selectedLinks(): readonly InkLink[] {
    const { strokeIds } = this.selection();
    const links = Object.values(this.options.getSheet()?.links ?? {});
    if (strokeIds.length === 0 || links.length === 0) return [];
    const selected = new Set(strokeIds);
    // One shared stroke is enough for a link to count as selected.
    return links.filter((link) => link.strokeIds.some((id) => selected.has(id)));
  }

  private async pickLink(): Promise<void> {
    const { options } = this;
    // Taken before the wait, so the link goes to the strokes that were selected when the picker
    // opened, whatever is selected later.
    const strokeIds = this.selected;
    const links = this.selectedLinks();
    const bookmarks = orderedBookmarks(options.getSheet()!).map(({ id, name }) => ({ id, name }));
    // With two or more links there is no single target to start from, so the picker gets none.
    const current = links.length === 1 ? links[0]!.target : null;
    try {
      const picked = await options.links!.pick({ current, bookmarks });
      if (!picked || !options.canEdit()) return;
      this.edit(({ sheet }) => planInkLink(sheet, strokeIds, picked.target, { allocate: options.allocateId }));
    } catch (error) {
      options.notify(failureMessage("Ink edit failed", error));
    }
  }

  private async addBookmark(): Promise<void> {
    const { options } = this;
    const strokeIds = this.selected;
    const defaultValue = defaultBookmarkName(options.getSheet()!);
    const request = { heading: "Add bookmark", defaultValue, confirmText: "Add" };
    // Without a way to ask, the bookmark gets the default name at once.
    const name = options.askName ? await options.askName(request) : defaultValue;
    if (name === null || !options.canEdit()) return;
    const isAdded = this.edit(({ sheet }) => planAddBookmark(sheet, strokeIds, name, { allocate: options.allocateId }));
    if (isAdded) options.notify(`Bookmarked “${name.trim()}”`);
  }

  /** A pointer tells many samples at once; whoever draws them needs to hear it once. */
  private changeSoon(): void {
    if (!this.isChangeTold) return;
    this.isChangeTold = false;
    queueMicrotask(() => {
      // Set back before the call, so that a change made by `onChange` itself is told again. Five
      // samples before the microtask runs give one call, which finds the newest preview.
      this.isChangeTold = true;
      this.options.onChange();
    });
  }
}

/**
 * Compares the tables by identity, which is quick but counts a copied table as changed. Styles are
 * missing from the list on purpose of `step`: a sheet that gained nothing but a style looks the
 * same.
 */
function looksSame(a: InkSheet, b: InkSheet): boolean {
  const tables = ["page", "paragraphs", "items", "figures", "strokes", "placements", "links", "bookmarks"] as const;
  return tables.every((table) => a[table] === b[table]);
}

function defaultBookmarkName(sheet: InkSheet): string {
  const names = new Set(orderedBookmarks(sheet).map(({ name }) => name));
  // Starts after the number of different names and goes up until one is free; gaps aren't filled.
  // With “Bookmark 1” and “Bookmark 3” it starts at 3, finds it taken and gives “Bookmark 4”.
  let number = names.size + 1;
  while (names.has(`Bookmark ${number}`)) number += 1;
  return `Bookmark ${number}`;
}
