import { type UndoManager as Manager, mergeDeleteSets, type Text as SharedText, UndoManager } from "yjs";
import { showToast } from "../../kit/toast";
import { followBroughtBackText } from "../../note-session/brought-back-text";
import { TRANSACTION_ORIGINS } from "../../vault/live/transaction-origins";

type Step = Manager["undoStack"][number];
type Direction = "undo" | "redo";

interface Counterpart {
  readonly manager: JoinedUndoManager;
  readonly step: Step;
  /** Whether the text that got something can still give it back. */
  readonly isWhole?: (() => boolean) | undefined;
}

/** What was done beside the text, as in the settings of a block. False says that nothing of it is left to move. */
export interface StepBeside {
  readonly undo: () => unknown;
  readonly redo: () => unknown;
}

/** Who may see a text, what becomes of its links, and how to change it once no editor has it. */
export interface TextAudience {
  /** Opens the text again, until the answer is called. Null where it is gone, or may not be changed. */
  open(text: SharedText): Promise<(() => void) | null>;
  /** Undo has brought back words that were taken out at a time. What they link to may have got another name since. */
  renewLinks(since: number): void;
  /** Whether others have it now. */
  hasOthers(): boolean;
  /** Asks whether words may come back for them that were taken out while nobody else had the text. */
  agree(): Promise<boolean>;
}

/** It comes right behind the step of the text that was the last one then. */
interface PlacedStep {
  readonly step: StepBeside;
  readonly behind: Step | undefined;
}

const CANNOT_FOLLOW = "The block stays where it is, because the other note can't follow.";
const STAYS_DONE = "What was done in the other note stays, because that can't be changed now.";
const IS_CHANGED = "The block stays where it is, because it was changed there since.";

/**
 * Takes back what changed in two texts at once, as when a block moves from one note into another: undone in one of them
 * alone, its words would be in both notes or in none.
 */
export class JoinedUndoManager extends UndoManager {
  private readonly counterparts = new WeakMap<Step, Counterpart>();
  private readonly followers = new WeakMap<Step, () => void>();
  private readonly beside: Record<Direction, PlacedStep[]> = { undo: [], redo: [] };
  private readonly madeAt = new WeakMap<Step, number>();
  /** What was done while nobody else had the text. */
  private readonly hidden = new WeakSet<Step>();
  private isAsking = false;
  audience: TextAudience | null = null;
  /** Whether the text may be changed from outside its editor. Null once that was closed. */
  canFollow: (() => boolean) | null = null;

  constructor(
    private readonly text: SharedText,
    options?: ConstructorParameters<typeof UndoManager>[1],
  ) {
    super(text, options);
    // What the person does to the text beside its editors is undone by itself.
    this.addTrackedOrigin(TRANSACTION_ORIGINS.step);
    const isBeside = ({ origin }: { readonly origin: unknown }) => origin === TRANSACTION_ORIGINS.step;
    this.captureTransaction = (transaction) => {
      if (isBeside(transaction)) this.stopCapturing();
      return true;
    };
    this.on("stack-item-added", (event) => isBeside(event) && this.stopCapturing());
    // Who has gone on writing redoes nothing.
    const noteHidden = ({ stackItem }: { readonly stackItem: Step }) => {
      if (this.audience?.hasOthers() === false) this.hidden.add(stackItem);
    };
    this.on("stack-item-added", noteHidden);
    this.on("stack-item-added", ({ stackItem }) => this.madeAt.set(stackItem, Date.now()));
    this.on("stack-item-updated", noteHidden);
    this.on("stack-item-added", () => {
      if (!this.undoing && !this.redoing) this.beside.redo = [];
    });
  }

  /** Lets undo take back what was done beside the text before the words that were typed until then. */
  addBeside(step: StepBeside): void {
    // Words that are typed next make a step of their own, and nothing can be redone any more.
    this.stopCapturing();
    this.clear(false, true);
    this.beside.redo = [];
    this.beside.undo.push({ step, behind: this.undoStack.at(-1) });
  }

  /** Lets undo here also take back the last step of another text, in which the person did something while writing here. */
  addStepOf(other: JoinedUndoManager): void {
    let step = other.undoStack.at(-1);
    if (!step || other === this) return;
    other.stopCapturing();
    const canMove = (direction: Direction) => step !== undefined && other.steps(direction).includes(step);
    const moveNow = (direction: Direction) => {
      if (!canMove(direction) || !other.canFollow?.()) return false;
      other.bringForward(direction, step!);
      other.moveAlone(direction);
      step = other.steps(direction === "undo" ? "redo" : "undo").at(-1);
      return true;
    };
    const move = (direction: Direction) => () => {
      if (other.canFollow !== null || !canMove(direction)) return moveNow(direction);
      void other.whileOpen(() => moveNow(direction) || showToast({ message: STAYS_DONE }));
      return true;
    };
    this.addBeside({ undo: move("undo"), redo: move("redo") });
  }

  /** Makes one step of all from a place on. */
  joinSteps(from: number): void {
    const [first, ...others] = this.undoStack.slice(from);
    if (!first || others.length === 0) return;
    const steps = [first, ...others];
    if (steps.some((step) => this.hidden.has(step))) this.hidden.add(first);
    first.deletions = mergeDeleteSets(steps.map(({ deletions }) => deletions));
    first.insertions = mergeDeleteSets(steps.map(({ insertions }) => insertions));
    this.undoStack.splice(from + 1);
  }

  /**
   * Makes one step of the last one here and the last one of another text. With `isWhole`, that text has got something: the
   * step stays in both where somebody has written on in it, or their words alone would be left there.
   */
  join(other: JoinedUndoManager, isWhole?: (text: string) => boolean): void {
    // Words that are typed next are undone before it.
    for (const manager of [this, other]) manager.stopCapturing();
    this.link("undo", other, isWhole && (() => isWhole(other.text.toString())));
  }

  /**
   * Calls `follow` when the last step here is undone, for what changed with it where nobody has an editor. The step
   * can't be redone then: nothing would tell whether the other place could follow again.
   */
  whenLastUndone(follow: () => void): void {
    const step = this.undoStack.at(-1);
    if (step) this.followers.set(step, follow);
  }

  override undo(): Step | null {
    const undone = this.move("undo");
    const follow = undone && this.followers.get(undone);
    if (follow) {
      this.redoStack.pop();
      follow();
    }
    return undone;
  }

  override redo(): Step | null {
    return this.move("redo");
  }

  private move(direction: Direction): Step | null {
    const steps = this.steps(direction);
    if (this.moveBeside(direction)) return null;
    const step = steps.at(-1);
    if (step && this.wouldPublish(step)) {
      void this.askFirst(direction);
      return null;
    }
    const counterpart = step && this.counterparts.get(step);
    if (!counterpart) {
      let isChanged = false;
      const notice = () => {
        isChanged = true;
      };
      this.text.observe(notice);
      const moved = this.moveAlone(direction);
      this.text.unobserve(notice);
      // Another view of the note, which has the same step, has moved it already.
      return moved && !isChanged && !this.followers.has(moved) ? this.move(direction) : moved;
    }
    const { manager, isWhole } = counterpart;
    const isThere = manager.steps(direction).includes(counterpart.step);
    if (isThere && manager.canFollow === null) {
      void manager.whileOpen(() => steps.at(-1) === step && this[direction]());
      return null;
    }
    const canFollow = isThere && manager.canFollow!();
    if (!canFollow || (direction === "undo" && isWhole?.() === false)) {
      steps.pop();
      showToast({ message: canFollow ? IS_CHANGED : CANNOT_FOLLOW });
      return null;
    }
    manager.bringForward(direction, counterpart.step);
    manager.moveAlone(direction);
    const moved = this.moveAlone(direction);
    this.link(direction === "undo" ? "redo" : "undo", manager, isWhole);
    return moved;
  }

  /** Lets the text be changed although its editor was closed, as when an embed is out of sight. */
  private async whileOpen(work: () => unknown): Promise<void> {
    const close = (await this.audience?.open(this.text).catch(() => null)) ?? null;
    // Another editor may have it by now.
    const isClosed = this.canFollow === null;
    const stopFollowing = isClosed ? followBroughtBackText(this) : () => {};
    if (isClosed) this.canFollow = () => close !== null;
    try {
      work();
    } finally {
      if (isClosed) this.canFollow = null;
      stopFollowing();
      close?.();
    }
  }

  /** Whether others would get words with the step that were taken out before they had the text. */
  private wouldPublish(step: Step): boolean {
    return this.hidden.has(step) && step.deletions.clients.size > 0 && this.audience?.hasOthers() === true;
  }

  private async askFirst(direction: Direction): Promise<void> {
    if (this.isAsking) return;
    this.isAsking = true;
    const isAgreed = await this.audience!.agree().finally(() => {
      this.isAsking = false;
    });
    if (!isAgreed) return;
    // The steps before are of the same time: one answer is enough.
    for (const step of [...this.undoStack, ...this.redoStack]) this.hidden.delete(step);
    this[direction]();
  }

  private moveBeside(direction: Direction): boolean {
    const other = direction === "undo" ? "redo" : "undo";
    for (;;) {
      const last = this.beside[direction].at(-1);
      if (!last || last.behind !== this.steps(direction).at(-1)) return false;
      this.beside[direction].pop();
      this.stopCapturing();
      if (last.step[direction]() === false) continue;
      this.beside[other].push({ step: last.step, behind: this.steps(other).at(-1) });
      return true;
    }
  }

  private moveAlone(direction: Direction): Step | null {
    const moved = super[direction]();
    const since = moved && moved.deletions.clients.size > 0 ? this.madeAt.get(moved) : undefined;
    if (since !== undefined) this.audience?.renewLinks(since);
    return moved;
  }

  /** Whatever was written after the step stays. */
  private bringForward(direction: Direction, step: Step): void {
    const steps = this.steps(direction);
    steps.splice(steps.indexOf(step), 1);
    steps.push(step);
  }

  private link(direction: Direction, other: JoinedUndoManager, isWhole?: Counterpart["isWhole"]): void {
    const [own, theirs] = [this.steps(direction).at(-1), other.steps(direction).at(-1)];
    if (!own || !theirs) return;
    this.counterparts.set(own, { manager: other, step: theirs, isWhole });
    other.counterparts.set(theirs, { manager: this, step: own, isWhole });
  }

  private steps(direction: Direction): Step[] {
    return direction === "undo" ? this.undoStack : this.redoStack;
  }
}
