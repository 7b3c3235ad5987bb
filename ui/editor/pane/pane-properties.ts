import { messageOf } from "../../../shared/error-message";
import { isPlainObject, jsonEqual } from "../../../shared/json/values";
import { rememberButton } from "../../kit/focus-place";
import { showToast } from "../../kit/toast";
import { type PropertyFieldSpec, withOwnChoices } from "../../note/properties/field-spec";
import { inHeldKind } from "../../note/properties/held-kind";
import { joinLists } from "../../note/properties/join-lists";
import { buildNotePropertySchema } from "../../note/properties/schema";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { isBuiltinProperty } from "../../note/types/builtins";
import { classifyAcquisitionError } from "../../note-session/classify-error";
import { DiskRetry } from "../../vault/data-layer/writing/disk-retry";
import type { PropertyPort, PropertyPortEvent, PropertySnapshot } from "../kit/contracts/property-port";
import { changedPropertyKeys, changesSchema } from "../kit/property-port";
import type { PropertyControlOptions } from "../properties/contracts";
import { lookOfFields } from "../properties/field-values";
import { commitFocusedControl } from "../properties/focused-control";
import type { PaneData } from "./contracts";
import {
  type NotePropertyWriteContext,
  type NotePropertyWriteResult,
  PropertyChangedElsewhereError,
} from "./note-property-write";
import { createPropertyPanel, type PropertyPanel } from "./property-panel";
import { type UnsavedProperty, unsavedProperties } from "./unsaved-properties";

export interface PanePropertiesPorts {
  readonly noteId: string;
  readonly data: PaneData;
  readonly controls: () => Omit<PropertyControlOptions, "renderer" | "anchor" | "ariaLabel">;
  readonly isReadOnly: () => boolean;
  readonly getNoteType: () => string;
  readonly changeType: (type: unknown) => void;
  readonly addProperty: () => unknown;
  readonly removeProperty: (key: string) => unknown;
  readonly editProperty: (key: string) => unknown;
  /** A value is another one now; `here` when somebody changed it in this pane. */
  readonly onValues: (keys: readonly string[], here: boolean) => void;
  readonly onPropertyChange: (key: string, value: unknown) => void;
  readonly onRendered: (fieldCount: number) => void;
  readonly writeProperty: (
    key: string,
    value: FrontmatterValue | undefined,
    context: Omit<NotePropertyWriteContext, "data">,
  ) => Promise<NotePropertyWriteResult>;
  /** A value couldn't be written; `retry` writes it once more. The answer takes the message back. */
  readonly onWriteFailed: (key: string, error: unknown, retry: () => void) => () => void;
  /**
   * Somebody else has changed the value that was being edited here. The note keeps theirs, unless `useOwn` is called. The
   * answer takes the question back.
   */
  readonly onChangedElsewhere: (key: string, own: unknown, theirs: unknown, useOwn: () => void) => () => void;
}

interface Failure extends UnsavedProperty {
  readonly error: unknown;
  /** Waits for the next try. */
  wait(): void;
  /** Tells the person. */
  report(): void;
}

/** The properties of the pane's note: the working copy, its panel, and the way of each change to the file. */
export class PaneProperties {
  /** What the pane shows: the file's values, and what was changed here a moment ago. */
  readonly values: NoteFrontmatter = Object.create(null);
  readonly custom: NoteFrontmatter = Object.create(null);
  private panel: PropertyPanel | null = null;
  private container: HTMLElement | null = null;
  private stopListening = () => {};
  private readonly stopFollowingAudience: () => void;
  private explanations = 0;
  private seen: PropertySnapshot["values"] = {};
  private signature = "";
  /** How many writes of a key are under way. */
  private readonly writing = new Map<string, number>();
  private readonly failures = new Map<string, Failure>();
  /** What a row still shows of a value that is another one by now, since somebody is in it. */
  private readonly outdated = new Map<string, FrontmatterValue | undefined>();
  /** What the file may hold by what was changed here. */
  private readonly own = new Map<string, readonly (FrontmatterValue | undefined)[]>();
  /** Asks once more, as when the pane goes with its questions. */
  private readonly questions = new Map<string, { readonly ask: () => void; readonly end: () => void }>();
  private generation = 0;
  private waitsForLeave = false;
  private isDestroyed = false;
  private readonly order: Promise<readonly string[] | null>;
  private savedOrder: readonly string[] | null = null;
  private dropOrderProblem = () => {};
  /** The panel that is being drawn or was drawn last. */
  rendered: Promise<PropertyPanel | null> = Promise.resolve(null);

  constructor(private readonly ports: PanePropertiesPorts) {
    const { data, noteId } = ports;
    this.order = (data.getPropertyOrder?.(noteId) ?? Promise.resolve(null)).then(
      (keys) => {
        this.savedOrder = keys;
        return keys;
      },
      () => null,
    );
    this.stopFollowingAudience = data.onAudienceChange?.(() => void this.explainPrivate()) ?? (() => {});
  }

  attach(port: PropertyPort): void {
    this.stopListening();
    this.seen = { ...port.snapshot().values };
    for (const key of Object.keys(this.values)) if (!Object.hasOwn(this.seen, key)) this.take(key, undefined);
    for (const [key, value] of Object.entries(this.seen)) this.take(key, value);
    // Changed here before the note was left, and still on no disk.
    for (const [key, property] of unsavedProperties.of(this.ports.noteId)) {
      if (this.failures.get(key) === property) continue;
      const before = this.values[key];
      property.drop();
      this.take(key, property.value);
      // Once the whole pane stands, which shows what becomes of it.
      queueMicrotask(() => void this.write(key, property.value, before));
    }
    this.stopListening = port.subscribe((event) => this.hear(event), { emitCurrent: false });
  }

  /** Draws the panel anew, into the given element or where it was. */
  async render(container: HTMLElement | null = this.container): Promise<PropertyPanel | null> {
    const generation = ++this.generation;
    this.container = container;
    if (!container) {
      this.dropPanel();
      return null;
    }
    // Once the order is known, the rows stand there without a wait: nothing below them moves.
    if (this.savedOrder === null && this.ports.data.getPropertyOrder) {
      await this.order;
      if (this.isDestroyed || generation !== this.generation) return this.panel;
    }
    // A row's menu would go with the row, from under the pointer.
    const menuClosing = this.panel?.whenMenuCloses();
    if (menuClosing) {
      await menuClosing;
      if (this.isDestroyed || generation !== this.generation) return this.panel;
    }
    const focused = this.panel?.getFocusedRow() ?? null;
    const returnToButton = rememberButton();
    // What is being typed in a row is kept, and so is the place of whoever types.
    if (focused !== null) commitFocusedControl();
    this.dropPanel();
    this.outdated.clear();
    container.addEventListener("property-edit-end", this.endEdit);
    container.replaceChildren();
    const fields = this.fields();
    this.signature = lookOfFields(fields);
    const isReadOnly = this.ports.isReadOnly();
    const { putPropertyOrder } = this.ports.data;
    this.panel = createPropertyPanel({
      el: container,
      values: this.values,
      schema: isReadOnly
        ? fields.map((field) => ({ ...field, readOnly: true, removable: false, editable: false }))
        : fields,
      controls: this.ports.controls(),
      onChange: (key, value) => this.edit(key, value),
      ...(!isReadOnly && {
        onAddProperty: () => void this.ports.addProperty(),
        onRemove: (key: string) => void this.ports.removeProperty(key),
        onEdit: (key: string) => void this.ports.editProperty(key),
        // The order would tell the names of a locked note's properties.
        ...(putPropertyOrder &&
          !this.isLocked() && {
            onReorderProperties: (keys: readonly string[]) => {
              this.savedOrder = keys;
              putPropertyOrder(this.ports.noteId, keys).then(
                () => this.dropOrderProblem(),
                (error: unknown) => {
                  this.dropOrderProblem();
                  const message = `The order of the properties was not saved: ${messageOf(error)}`;
                  this.dropOrderProblem = showToast({ message });
                },
              );
            },
          }),
      }),
    });
    void this.explainPrivate();
    // Whoever is past a row's value must not write in it again.
    returnToButton();
    if (focused !== null && this.panel.getFocusedRow() === null) this.panel.focusRow(focused);
    this.ports.onRendered(fields.length);
    return this.panel;
  }

  private async explainPrivate(): Promise<void> {
    const { panel } = this;
    if (!panel || !Object.hasOwn(this.values, "private")) return;
    this.explanations += 1;
    const { explanations } = this;
    try {
      const text = (await this.ports.data.whatPrivateMeans?.(this.ports.noteId)) ?? null;
      // The last one asked for knows the most.
      if (explanations === this.explanations) panel.explain("private", text);
    } catch (error) {
      console.warn("nobody can tell who else has the note", error);
    }
  }

  renderInto(container: HTMLElement | null): void {
    this.rendered = this.render(container);
  }

  refresh(): void {
    if (this.container) this.renderInto(this.container);
  }

  showTypeState(state: { readonly pending: boolean; readonly error: string | null }): void {
    this.panel?.setFieldState("type", state);
  }

  showType(type: string): void {
    this.panel?.resetValue("type", type);
  }

  countFields(): number {
    return this.fields().length;
  }

  /** Takes over what somebody else has written already. */
  takeValue(key: string, value: unknown): void {
    this.take(key, value as FrontmatterValue | undefined);
    this.panel?.setValues({ [key]: value });
  }

  /** Goes on with a value that was changed in the note's header, and that the note didn't take. */
  takeUnwritten(key: string, given: FrontmatterValue | undefined, reason: "changed-elsewhere" | "failed"): void {
    const held = this.values[key];
    const value = inKindOf(held, given) as FrontmatterValue;
    if (reason === "changed-elsewhere") {
      this.ask(key, value, held);
      return;
    }
    this.own.delete(key);
    this.change(key, value, held);
    this.panel?.setValues({ [key]: value });
  }

  destroy(): void {
    this.isDestroyed = true;
    // The pane's own messages go with it.
    for (const failure of this.failures.values()) failure.report();
    for (const question of this.questions.values()) question.ask();
    this.generation += 1;
    this.stopListening();
    this.stopFollowingAudience();
    this.dropPanel();
  }

  private edit(key: string, given: unknown): void {
    // A value that a field gives back while the pane closes is the last thing that was typed: it is written.
    if (this.ports.isReadOnly()) return;
    if (key === "type") {
      this.ports.changeType(given);
      return;
    }
    const before = this.values[key];
    // Half of a number may have been written as a text meanwhile.
    const [first = before] = this.own.get(key) ?? [];
    const value = inKindOf(first, given) as FrontmatterValue | undefined;
    const isOutdated = this.outdated.has(key);
    const shown = this.outdated.get(key);
    this.outdated.delete(key);
    if (isOutdated) this.join(key, value, shown, before);
    // Whoever looked at the choices and kept theirs has changed nothing.
    else if (before === undefined || !jsonEqual(value, before) || this.failures.has(key))
      this.change(key, value, before);
  }

  private change(key: string, value: FrontmatterValue | undefined, before: FrontmatterValue | undefined): void {
    this.questions.get(key)?.end();
    this.take(key, value);
    this.own.set(key, [...(this.own.get(key) ?? [before]), value]);
    void this.write(key, value, before);
    this.ports.onValues([key], true);
    this.ports.onPropertyChange(key, value);
  }

  /** Somebody else has changed the value that `own` was made from. Lists are joined, of other values one is chosen. */
  private join(
    key: string,
    own: FrontmatterValue | undefined,
    shown: FrontmatterValue | undefined,
    theirs: FrontmatterValue | undefined,
  ): void {
    this.own.delete(key);
    this.take(key, theirs);
    if (Array.isArray(own) && Array.isArray(theirs)) {
      const joined = [...joinLists(theirs, Array.isArray(shown) ? shown : [], own)];
      this.change(key, joined, theirs);
      this.panel?.setValues({ [key]: joined });
    } else if (!jsonEqual(own, theirs) && !jsonEqual(own, shown)) this.ask(key, own, theirs);
    else this.panel?.resetValue(key, theirs);
  }

  /** The row shows what came meanwhile. */
  private readonly endEdit = (event: Event): void => {
    this.outdated.delete((event as CustomEvent<{ readonly key: string }>).detail.key);
  };

  private ask(key: string, own: FrontmatterValue | undefined, theirs: FrontmatterValue | undefined): void {
    let endQuestion = () => {};
    const end = () => {
      endQuestion();
      if (this.questions.get(key) === question) this.questions.delete(key);
    };
    const useOwn = () => {
      end();
      this.change(key, own, this.values[key]);
      this.panel?.resetValue(key, own);
    };
    const question = {
      end,
      ask: () => {
        endQuestion();
        endQuestion = this.ports.onChangedElsewhere(key, own, theirs, useOwn);
      },
    };
    this.questions.get(key)?.end();
    this.questions.set(key, question);
    question.ask();
    this.panel?.resetValue(key, theirs);
  }

  private async write(
    key: string,
    value: FrontmatterValue | undefined,
    currentValue: FrontmatterValue | undefined,
    /** The failure of the same value that this tries to make good. */
    earlier?: Failure,
  ): Promise<void> {
    this.writing.set(key, (this.writing.get(key) ?? 0) + 1);
    if (!earlier) this.forgetFailure(key);
    try {
      const result = await this.ports.writeProperty(key, value, {
        noteType: this.ports.getNoteType(),
        repeat: this.values["repeat"],
        currentValue,
        known: this.own.get(key) ?? [currentValue, value],
      });
      if (earlier && this.failures.get(key) === earlier) this.forgetFailure(key);
      if (result.status === "written" && result.occurrence && isPlainObject(result.note)) {
        this.takeOccurrence(result.note);
      }
    } catch (error) {
      if (error instanceof PropertyChangedElsewhereError) {
        this.forgetFailure(key);
        this.join(key, value, currentValue, error.current);
        return;
      }
      const isCurrent = !earlier || this.failures.get(key) === earlier;
      if (earlier && isCurrent && messageOf(earlier.error) === messageOf(error)) earlier.wait();
      else if (isCurrent) this.keepUnsaved(key, value, currentValue, error);
      console.warn("property write failed", key, error);
    } finally {
      const others = (this.writing.get(key) ?? 1) - 1;
      if (others > 0) this.writing.set(key, others);
      else this.writing.delete(key);
    }
  }

  private keepUnsaved(
    key: string,
    value: FrontmatterValue | undefined,
    currentValue: FrontmatterValue | undefined,
    error: unknown,
  ): void {
    this.forgetFailure(key);
    const { noteId, onWriteFailed } = this.ports;
    const nextTry = new DiskRetry(() => void failure.retry());
    let endReport = () => {};
    const failure: Failure = {
      value,
      before: currentValue,
      error,
      wait: () => nextTry.wait(),
      report() {
        endReport();
        endReport = onWriteFailed(key, error, () => void failure.retry());
      },
      retry: () => {
        nextTry.stop();
        return this.write(key, value, currentValue, failure);
      },
      drop: () => {
        nextTry.stop();
        endReport();
        if (this.failures.get(key) === failure) this.failures.delete(key);
        unsavedProperties.remove(noteId, key, failure);
      },
    };
    this.failures.set(key, failure);
    unsavedProperties.put(noteId, key, failure);
    failure.report();
    // A note that is gone takes nothing any more.
    if (classifyAcquisitionError(error) === "missing-note") unsavedProperties.remove(noteId, key, failure);
    else failure.wait();
  }

  private forgetFailure(key: string): void {
    this.failures.get(key)?.drop();
  }

  /** A repeating task went on to its next date. */
  private takeOccurrence(note: Record<string, unknown>): void {
    const custom = note["customProperties"];
    const next = {
      status: note["status"] ?? "",
      due: note["due"] ?? "",
      repeat: isPlainObject(custom) ? custom["repeat"] : undefined,
    };
    for (const [key, value] of Object.entries(next)) this.take(key, value as FrontmatterValue | undefined);
    if (this.isDestroyed) return;
    this.panel?.setValues(next);
    // "Done" was chosen in this row, and the task never held it.
    this.panel?.resetValue("status", next.status);
    this.ports.onPropertyChange("status", next.status);
    this.ports.onPropertyChange("due", next.due);
  }

  private hear({ kind, snapshot }: PropertyPortEvent): void {
    if (this.isDestroyed) return;
    if (kind === "schema") {
      this.takeNewFields();
      return;
    }
    if (kind !== "value") return;
    const before = this.seen;
    const after = snapshot.values;
    this.seen = { ...after };
    // A value that is on its way to the file is newer than what the file has just told.
    const changed = changedPropertyKeys(before, after).filter((key) => !this.writing.has(key));
    if (changed.length === 0) return;
    const edited = this.panel?.getFocusedRow() ?? null;
    for (const key of changed) {
      const shown = this.values[key];
      if (key === edited && !this.outdated.has(key) && !jsonEqual(shown, after[key])) this.outdated.set(key, shown);
      this.take(key, after[key]);
      this.own.delete(key);
      this.forgetFailure(key);
    }
    this.ports.onValues(changed, false);
    this.panel?.setValues(Object.fromEntries(changed.map((key) => [key, after[key]])));
    if (changesSchema(changed, before, after)) this.takeNewFields();
  }

  /** Draws the rows anew if there are others now, but takes no field from under somebody's hands. */
  private takeNewFields(): void {
    const { container } = this;
    if (this.isDestroyed) return;
    if (!container) {
      // Folded away, they are counted all the same.
      this.ports.onRendered(this.countFields());
      return;
    }
    if (lookOfFields(this.fields()) === this.signature) return;
    if (!isTypingIn(container)) {
      this.refresh();
      return;
    }
    if (this.waitsForLeave) return;
    this.waitsForLeave = true;
    const look = () =>
      setTimeout(() => {
        if (isTypingIn(container)) return;
        container.removeEventListener("focusout", look);
        this.waitsForLeave = false;
        this.takeNewFields();
      });
    container.addEventListener("focusout", look);
  }

  private take(key: string, value: FrontmatterValue | undefined): void {
    for (const record of isBuiltinProperty(key) ? [this.values] : [this.values, this.custom]) {
      if (value === undefined) delete record[key];
      else record[key] = value;
    }
  }

  private fields(): readonly PropertyFieldSpec[] {
    const schema = buildNotePropertySchema({
      noteType: this.ports.getNoteType(),
      frontmatter: this.values,
      customValues: this.custom,
      readOnly: this.ports.isReadOnly(),
      mode: "panel",
      savedOrder: this.savedOrder,
      withEmptyTypeProperties: !this.ports.isReadOnly(),
      noteId: this.ports.noteId,
    });
    // The title stands above the text.
    const fields = schema.fields.filter(({ key }) => key !== "title");
    return this.isLocked() ? fields.map(withOwnChoices) : fields;
  }

  private isLocked(): boolean {
    return this.ports.data.getMeta?.(this.ports.noteId)?.locked === true;
  }

  private dropPanel(): void {
    this.waitsForLeave = false;
    this.panel?.destroy();
    this.panel = null;
  }
}

/** Numbers and truth values that nobody defined are edited as text, and stay what they are in the file. */
export function inKindOf(before: unknown, value: unknown): unknown {
  if (Array.isArray(before) && Array.isArray(value)) {
    // An item that was there keeps its kind, and a new one is like the first.
    return value.map(
      (item) => before.find((old) => typeof old !== "object" && String(old) === item) ?? inKindOf(before[0], item),
    );
  }
  return inHeldKind(value as FrontmatterValue | undefined, before as FrontmatterValue | undefined);
}

function isTypingIn(element: HTMLElement): boolean {
  const { activeElement } = document;
  return element.contains(activeElement) && activeElement!.matches("input, textarea, [contenteditable=true]");
}
