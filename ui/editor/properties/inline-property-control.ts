/*
 * Ties one control to one property of a note: events of the port flow in and redraw it, and
 * committed values flow out along with the revision and value that the person started from. A few
 * flags shared by the closures decide who wins, since an event redraws the control only while
 * nothing is being changed, written or left undecided. A successful write settles these flags,
 * whereas a conflict or a refusal keeps the typed value and offers buttons beside it. Text that is
 * still being typed may be handed to the port early, without blocking the field. The owner has to
 * call `destroy`, which commits an unfinished change and reports a value that couldn't be saved.
 */
import { buildElement } from "../../kit/build-element";
import { whileTyping } from "../../kit/while-typing";
import { fieldKindOf } from "../../note/properties/field-kinds";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import type { FrontmatterValue } from "../../note/text/records";
import type { PropertyPort, PropertyWriteOptions, PropertyWriteResult } from "../kit/contracts/property-port";
import type { PropertyControlAdapter, PropertyControlOptions } from "./contracts";
import { createPropertyControlAdapter } from "./property-control-adapter";
import { tellUnsaved } from "./unread-value";

export interface InlinePropertyOptions {
  readonly root: HTMLElement;
  readonly key: string;
  readonly field: PropertyFieldSpec;
  readonly port: PropertyPort;
  readonly readOnly?: boolean;
  readonly context: PropertyControlOptions;
}

export interface InlinePropertyControl {
  readonly control: PropertyControlAdapter;
  destroy(): void;
}

const CHANGED_ELSEWHERE = "This property changed elsewhere.";

type Expected = PropertyWriteOptions["expected"];

/**
 * A property's control within a text. It shows what the note holds, and writes what is changed in it unless somebody
 * else has changed that meanwhile: then the person decides.
 */
export function createInlinePropertyControl(options: InlinePropertyOptions): InlinePropertyControl {
  const { root, key, field, port, readOnly = false, context } = options;
  // Worked out once, so a control whose rights change later has to be made anew.
  const isReadOnly = readOnly || field.readOnly === true || port.authority() !== "writable";
  const feedback = buildElement("span", { class: "cm-property-field-feedback", role: "status", hidden: true });
  // Follows each event of the port, while `base` stands still during a change.
  let latest = port.snapshot();
  /** What the note held when the present change began. */
  let base = latest;
  let isDirty = false;
  let isFocused = false;
  let isPending = false;
  // Set as soon as a write starts and cleared only by `settle`. After a conflict or a refusal it
  // therefore keeps events from replacing the typed value, yet a new commit still goes through.
  let isUnresolved = false;
  /** The note has half of what is being typed. */
  let isHalfWritten = false;
  let isDestroyed = false;
  /** What wasn't saved, until the person says what to do with it. */
  let undecided: { readonly value: FrontmatterValue | undefined; readonly reason: string } | null = null;

  const control = createPropertyControlAdapter(root, field, port.get(key), commit, {
    ...context,
    renderer: "inline",
    readOnly: isReadOnly,
    onError(error) {
      if (error) root.dataset["propertyError"] = error.message;
      else if (!isUnresolved) delete root.dataset["propertyError"];
      context.onError?.(error);
    },
    // Once half a text is in the note, showing the old value isn't enough: it has to be written
    // back. With "A" stored and "half a wo" handed over, cancelling writes "A". While a write is
    // pending or undecided, cancelling leaves the value alone.
    onCancel() {
      if (isHalfWritten) void write(base.values[key], expectedNow());
      else if (isDirty && !isPending && !isUnresolved) showStored();
      context.onCancel?.();
    },
  });
  root.append(feedback);
  showState();

  const listeners = new AbortController();
  const { signal } = listeners;
  // Listening in the capture phase on the root runs before handlers on the elements inside, so
  // `base` is fixed before the control can commit.
  for (const type of ["beforeinput", "input", "change"]) {
    root.addEventListener(type, beginChange, { capture: true, signal });
  }
  root.addEventListener(
    "focusin",
    () => {
      if (!isFocused && !isDirty) base = latest;
      isFocused = true;
    },
    { signal },
  );
  root.addEventListener(
    "focusout",
    ({ relatedTarget }) => {
      // Moving between two parts of the same control doesn't count as leaving it.
      if (!(relatedTarget instanceof Node && root.contains(relatedTarget))) isFocused = false;
    },
    { signal },
  );
  const stopListening = port.subscribe(
    ({ kind, key: changed, snapshot }) => {
      // Has to come before `showStored`, which takes `latest` as the new base. An event without a
      // key may concern any property, so it counts as this one's.
      latest = snapshot;
      const isOwn = kind === "value" && (changed === undefined || changed === key);
      if (isOwn && !isDirty && !isPending && !isUnresolved) showStored();
      showState();
    },
    { emitCurrent: false },
  );

  function beginChange(): void {
    // Only the first input of a change sets the base. If later ones moved it, a change made
    // elsewhere in the meantime would look as if the person had seen it.
    if (isDirty) return;
    if (!isFocused) base = latest;
    isDirty = true;
  }

  /** Half of a number would be a text. */
  const mayBeHalf = () => fieldKindOf(field).isText && !["number", "boolean"].includes(typeof base.values[key]);
  // Goes to the port directly and not through `write`, which would make the field inert under the
  // hands of the person typing. The change stays dirty, so the whole text is still committed
  // later.
  const stopHandingOver = whileTyping(root, () => {
    const input = root.querySelector<HTMLInputElement | HTMLTextAreaElement>("input, textarea");
    if (!input || !isDirty || isPending || isUnresolved || !mayBeHalf()) return;
    isHalfWritten = true;
    // What is wrong with it is told once the text is whole.
    void port.write(key, input.value, { source: "inline", expected: expectedNow() });
  });

  function expectedNow(): NonNullable<Expected> {
    return { revision: base.revision, value: base.values[key] };
  }

  function commit(_: string, value: unknown): void {
    // A control may commit without any input event before it, and the base has to be set then too.
    beginChange();
    void write(value as FrontmatterValue, expectedNow());
  }

  // A call during a pending write is dropped. Without `expected` the port is given nothing to
  // compare with, which is what Overwrite relies on.
  async function write(value: FrontmatterValue | undefined, expected?: Expected): Promise<void> {
    if (isPending || isDestroyed) return;
    isPending = true;
    isHalfWritten = false;
    isUnresolved = true;
    clearFeedback();
    const unblock = block();
    // A promise that rejects is turned into an ordinary result, because the callers don't wait for
    // this method and would leave the failure unhandled.
    const result = await port
      .write(key, value, { source: "inline", ...(expected && { expected }) })
      .catch((error: Error): PropertyWriteResult => ({ status: "rejected", error }));
    if (isDestroyed) {
      // The field is gone with what was typed in it, so its failure needs another place.
      if (result.status !== "written") {
        tellLost(value, result.status === "rejected" ? result.error.message : CHANGED_ELSEWHERE);
      }
      return;
    }
    isPending = false;
    // Has to precede the focus call of Reload and the messages below: an inert control can't take
    // the focus.
    unblock();
    clearFeedback();
    if (result.status === "conflict") {
      const actions = [
        createAction("Reload", () => {
          showStored();
          clearFeedback();
          showState();
          control.focus();
        }),
        createAction("Overwrite", () => void write(value)),
      ];
      tell("conflict", value, new Error(CHANGED_ELSEWHERE), actions);
    } else if (result.status === "rejected") {
      const error = result.error instanceof Error && result.error.message ? result.error : null;
      // Keeps the old expectation, so a change made elsewhere since then can still come up as a
      // conflict.
      const retry = createAction("Retry", () => void write(value, expected));
      tell("error", value, error ?? new Error("Could not save field"), [retry]);
    } else if (result.occurrence) showStored();
    else settle();
    showState();
  }

  /** Nothing here waits to be written any more. */
  function settle(): void {
    isDirty = false;
    isUnresolved = false;
    base = latest;
  }

  function showStored(): void {
    settle();
    control.update(port.get(key));
  }

  function tell(
    kind: "conflict" | "error",
    value: FrontmatterValue | undefined,
    error: Error,
    actions: readonly HTMLElement[],
  ): void {
    // Remembered so that `destroy` can report the value if the field goes away before a button is
    // pressed.
    undecided = { value, reason: error.message };
    control.setError(error);
    root.dataset["propertyError"] = error.message;
    root.classList.add(`cm-property-field--${kind}`);
    feedback.replaceChildren(error.message, ...actions);
    feedback.hidden = false;
  }

  /** A value that found no way into the note, once its field is gone. */
  function tellLost(value: FrontmatterValue | undefined, reason: string): void {
    // Text is shown as it is, anything else as JSON: a list holding a and b reads ["a","b"], and a
    // missing value reads as a pair of quotes.
    tellUnsaved(field, reason, typeof value === "string" ? value : JSON.stringify(value ?? ""));
  }

  function clearFeedback(): void {
    undecided = null;
    root.classList.remove("cm-property-field--conflict", "cm-property-field--error");
    delete root.dataset["propertyError"];
    feedback.replaceChildren();
    feedback.hidden = true;
    control.setError(null);
  }

  function showState(): void {
    root.classList.toggle("cm-property-field--absent", !port.has(key));
    root.classList.toggle("cm-property-field--readonly", isReadOnly);
    root.setAttribute("aria-readonly", String(isReadOnly));
  }

  /** While a value is on its way, nobody can change it. Whoever was in the field is there again afterwards. */
  function block(): () => void {
    // Read before the control becomes inert, since that can take the focus away from it. It is
    // given back only if it ended up nowhere, so a person who has moved on isn't pulled back.
    const focused = document.activeElement;
    root.classList.add("cm-property-field--pending");
    root.setAttribute("aria-busy", "true");
    control.el.inert = true;
    return () => {
      root.classList.remove("cm-property-field--pending");
      root.removeAttribute("aria-busy");
      control.el.inert = false;
      const isLost = document.activeElement === document.body || document.activeElement === null;
      if (isLost && focused instanceof HTMLElement && control.el.contains(focused)) focused.focus();
    };
  }

  return {
    control,
    destroy() {
      if (isDestroyed) return;
      // It may have been scrolled away while somebody was typing.
      if (isDirty && !isPending && !isUnresolved) control.commit();
      // Only after the commit above, because `write` refuses to start once this is set. The commit
      // reaches the port before its first `await`, and its answer then finds the field destroyed
      // and takes the path of `tellLost`.
      isDestroyed = true;
      stopHandingOver();
      if (undecided) tellLost(undecided.value, undecided.reason);
      stopListening();
      listeners.abort();
      control.destroy();
      feedback.remove();
    },
  };
}

function createAction(label: string, run: () => void): HTMLElement {
  return buildElement("button", { type: "button", class: "cm-property-field-action", text: label, onClick: run });
}
